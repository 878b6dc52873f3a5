import "../assets/interface.css";
import "./shell/shell.css";
import "./worlds/worlds.css";
import "./worlds/world-reader.css";
import "./office/office.css";
import "./create/create.css";
import type { DesktopBridge } from "../contract/bridge";
import { bonds, connectCompanion, mountCharacterStudio, openCharacterLibrary, watchLetters } from "./bonds/bond-chat";
import { create } from "./create/create";
import { importWorld } from "./create/world-files";
import { office, officeBusy, startOfficeSchedules, stopOfficeJobs } from "./office/office";
import { connectReplica } from "./service/replica";
import { boot } from "./shell/shell";
import { seedBooks } from "./story/seed";
import { showImportedWorld, worlds } from "./worlds/worlds";

declare global {
  var desktop: DesktopBridge;
}

void boot({
  desktop,
  pages: [
    { key: "worlds", label: "汐屿轮回", render: worlds },
    { key: "bonds", label: "vozi", render: bonds },
    { key: "office", label: "澜庭办公", render: office },
    { key: "create", label: "创作", render: create },
  ],
  seedBooks,
  office: { isBusy: officeBusy, stop: stopOfficeJobs, start: startOfficeSchedules },
  hasGuestWindows: false,
  importWorld,
  showImportedWorld,
  openCharacterLibrary,
  mountCharacterStudio,
  connectCompanion,
  connectReplica,
  watchLetters,
});
