import { writeSync } from "node:fs";
import { join } from "node:path";
import { createBackups, createRecovery } from "../desktop/library/backups";
import { openLibrary } from "../desktop/library/storage";
import { createLibraryLink } from "../src/shell/library-link";
import { numberedLibrary } from "./numbered-library";

// Saves, backs up and restores without end, and says before and after each change which library it stores.
const [folder = "", first] = process.argv.slice(2);
const say = (step: "begins" | "ends", number: number) => writeSync(1, `${step} ${number}\n`);

const library = openLibrary(folder);
const places = { appRoot: folder, dataFolder: folder };
const backups = createBackups({
  library,
  desktop: { askForPath: async () => join(folder, "mine.ltbackup") },
  places,
  recovery: createRecovery(places),
  catalogRevision: "",
});

/** Sends only what is different, as the main window's page does. */
const link = createLibraryLink({
  load: async () => ({ db: null, path: "", version: "" }),
  save: async (...message) => {
    const [change, common = { revision: "", texts: {} }] = JSON.parse(JSON.stringify(message));
    return library.saveChange(change, common);
  },
});

async function save(number: number): Promise<void> {
  say("begins", number);
  await link.save(numberedLibrary(number));
  say("ends", number);
}

for (let number = Number(first); ; number += 2) {
  await save(number);
  await backups.export();
  await save(number + 1);
  const preview = await backups.preview();
  say("begins", number);
  await backups.restore(preview?.token);
  say("ends", number);
}
