import type { DesktopBridge, ReplicaInput } from "../../contract/bridge";
import { cloneTree } from "../../contract/clone-tree";
import { uiLanguages } from "../../contract/languages";
import { type Book, firstSettings, type Library, type Settings } from "../../contract/library";
import type { Told } from "../../contract/library-changes";
import { isRecords } from "../../contract/loose-values";
import { applyAppearance, spreadAppearance } from "../../kit/appearance";
import { modal, returnFocus, toast } from "../../kit/dialogs";
import { failureText, markShown, showFailure } from "../../kit/failures";
import { stepByField } from "../../kit/field-steps";
import { icon } from "../../kit/icons";
import { element, esc, fill, html } from "../../kit/markup";
import { onceAFrame } from "../../kit/once-a-frame";
import type { PageContext, PageKey, SettingsTab } from "../../kit/page-context";
import { tellOfCutPaste } from "../../kit/pasted-text";
import { renamePictures } from "../../kit/picture-address";
import { pressOnce } from "../../kit/press-once";
import { commandOf } from "../../kit/save-key";
import { showWhenTypeset } from "../../kit/typefaces";
import { dropBrokenPictures } from "../../kit/world-ui";
import { createWrites } from "../../library/writes";
import { createModelCalls } from "../../service/model-calls";
import { localize } from "../languages/localize";
import type { Area, Page } from "./area";
import { createClosing } from "./closing";
import { createForgottenChanges } from "./forgotten-changes";
import { acceptDroppedBooks } from "./incoming";
import { createLibraryLink } from "./library-link";
import { createPageSwitch } from "./page-switch";
import { quick } from "./quick";
import { createSaveQueue } from "./save-queue";
import { settings } from "./settings";

/** What the window's start needs of the areas beside the shell. */
interface ShellParts {
  desktop: DesktopBridge;
  pages: Page[];
  /** The areas that the window begins with. */
  areas: Area[];
  /** The other areas, whose code hasn't been read yet. */
  laterAreas(): Promise<Area[]>;
  seedBooks: Book[];
}

const LONGEST_WAIT_MS = 300;

export async function boot(parts: ShellParts): Promise<void> {
  try {
    await start(parts);
  } catch (error) {
    console.error(error);
    fill(byId("stage"), html`<p class="ui-error boot-failure" role="alert">资料库未能打开：${failureText(error)}</p>`);
  }
}

async function start(parts: ShellParts): Promise<void> {
  const { desktop } = parts;
  const areas = [...parts.areas];
  const listeners = new Set<(told: Told[]) => void>();
  const { db, info, link, queue } = await openLibrary(parts, told => {
    for (const listener of listeners) listener(told);
  });
  const writes = createWrites(db, queue.save);
  const models = createModelCalls({ desktop, db, save: queue.save });
  const startAreas = () => {
    for (const area of areas) area.start?.(ctx);
  };
  const stopAreas = () => Promise.all(areas.map(area => area.stop?.(ctx)));
  const reload = () => {
    history.replaceState(RESTORED, "");
    location.reload();
  };
  const closing = createClosing({ desktop, models, areas, startAreas, stopAreas, queue, writes, reload });

  const stage = byId("stage");
  const ctx: PageContext = {
    db,
    info,
    root: stage,
    api: { ...desktop, chat: models.chat, generateMessageMedia: models.generateMessageMedia },
    save: queue.save,
    writes,
    lengthOf: link.lengthOf,
    go: navigate,
    openReplica,
    icon,
    esc,
    modal,
    toast,
    openSettings(tab?: SettingsTab) {
      const dialog = settings(ctx, tab);
      // What these pages offer depends on there being a model.
      dialog.addEventListener("close", redraws("worlds", "bonds", "office"));
      return dialog;
    },
    // The pages themselves name the fields in which somebody writes.
    prefs: () => void applyPreferences(db.settings, desktop).then(redraws("worlds", "bonds")),
    refresh: () => go(pages.active()),
    openChapterEditor(draft) {
      db.settings.authorEditor = { draftId: draft.id, tab: "scene", node: draft.book.opening };
      go("create");
    },
    restore: closing.restore,
    startPlaythrough: whenLent(() => ctx.startPlaythrough),
    showReader: whenLent(() => ctx.showReader),
    importWorld: whenLent(() => ctx.importWorld),
    showImportedWorld: whenLent(() => ctx.showImportedWorld),
    openBond: whenLent(() => ctx.openBond),
    openCharacterLibrary: whenLent(() => ctx.openCharacterLibrary),
    mountCharacterStudio: whenLent(() => ctx.mountCharacterStudio),
    openCompanion: whenLent(() => ctx.openCompanion),
  };

  /** Areas put their own functions here when they connect. Whoever asks before that waits for them. */
  function whenLent<Args extends unknown[], Result>(find: () => (...args: Args) => Result) {
    return async (...args: Args): Promise<Awaited<Result>> => {
      await takeOthers();
      return await find()(...args);
    };
  }

  function navigate(key: PageKey): void {
    if (key === "create") void ctx.openReplica({ kind: "studio" });
    else go(key);
  }

  function go(key: PageKey): void {
    if (!pages.show(key)) return;
    db.settings.lastPage = key;
    // The save queue tells the user of a failure.
    queue.save(db.settings, "lastPage").catch(() => {});
  }

  async function openReplica(input: ReplicaInput): Promise<void> {
    try {
      await desktop.openReplica(input);
    } catch (error) {
      showFailure(ctx, error);
    }
  }

  /** Draws pages anew, once for each picture of the screen, and not while nobody sees the window. */
  const redraws = (...keys: PageKey[]) =>
    onceAFrame(() => {
      if (keys.includes(pages.active())) pages.refresh();
    });

  // The functions that an area adds to the context belong to every page's own.
  const connect = (area: Area) =>
    area.connect?.(ctx, { desktop, texts: link, redraws, onSaved: listener => void listeners.add(listener) });
  areas.forEach(connect);
  let arrival: Promise<void> | undefined;
  const takeOthers = () =>
    (arrival ??= parts.laterAreas().then(others => {
      others.forEach(connect);
      areas.push(...others);
    }));
  function render(key: PageKey, pageContext: PageContext): void {
    const page = areas.find(area => area.page?.key === key)?.page;
    if (page) page.render(pageContext);
    // Shown anew, the page has what the areas have added to the context.
    else void takeOthers().then(() => pages.active() === key && pages.show(key));
  }
  const pages = createPageSwitch({ ctx, pages: parts.pages, render, rail: byId("primary"), stage, navigate });
  byId("boot").remove();
  connectTools(ctx, () => quick({ ctx, pages: parts.pages, navigate, go }));
  desktop.onIncoming(file => void ctx.importWorld(file));
  desktop.onClose(() => void closing.ask());
  acceptDroppedBooks(file => ctx.importWorld(file), toast);
  tellOfCutPaste(sentence => toast(sentence, "error"));
  void applyPreferences(db.settings, desktop);
  const lastPage = () =>
    parts.pages.find(({ key }) => key === db.settings.lastPage && key !== "create")?.key ?? "worlds";
  if (!areas.some(({ page }) => page?.key === lastPage())) await takeOthers();
  go(lastPage()); // perhaps the user has chosen another meanwhile
  await Promise.all([byId("primary"), stage].map(showWhenTypeset));
  await firstPicture();
  await takeOthers();
  startAreas();
  if (history.state === RESTORED) {
    history.replaceState(null, "");
    toast("资料库已恢复");
  }
  await desktop.ready();
}

/** What the page tells the one that is loaded in its place. */
const RESTORED = "restored";

/** No picture comes while the window is out of sight. */
const firstPicture = () =>
  new Promise<void>(done => {
    requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(done)));
    setTimeout(done, LONGEST_WAIT_MS);
  });

/** The library of this window, and the one queue that saves it. */
async function openLibrary({ desktop, seedBooks }: ShellParts, tell: (told: Told[]) => void) {
  const link = createLibraryLink(desktop, renamePictures, tell);
  const { db: stored, initialCatalog, ...info } = await link.load();
  const db = stored ?? firstLibrary(seedBooks, initialCatalog);
  db.settings = { ...firstSettings(), ...db.settings, appVersion: info.version };
  // Nothing has checked it, and every reply is booked in it.
  if (!isRecords(db.settings.usage)) db.settings.usage = [];
  const queue = createSaveQueue(
    async touched => {
      await link.save(db, touched);
      if (touched) findForgotten();
    },
    error => {
      toast(`保存失败：${failureText(error)}`, "error");
      markShown(error);
    },
  );
  const findForgotten = createForgottenChanges(() => link.unsaved(db), queue.save);
  await queue.save(db.settings);
  return { db, info, link, queue };
}

/** Ends when the page speaks its language. */
function applyPreferences(settings: Settings, desktop: DesktopBridge): Promise<void> {
  const { muted, fontScale, uiLanguage } = settings;
  applyAppearance(settings);
  spreadAppearance(settings);
  const root = document.documentElement;
  root.lang = uiLanguage === "zh" ? "zh-CN" : uiLanguage;
  root.dir = uiLanguages.find(({ code }) => code === uiLanguage)?.dir ?? "ltr";
  const calls = [desktop.setMuted(!!muted), desktop.zoom((Number(fontScale) || 100) / 100)];
  for (const call of calls) call.catch(console.error);
  return localize(uiLanguage).catch(console.error);
}

function connectTools(ctx: PageContext, openQuick: () => void): void {
  const tools: [id: string, glyph: string, size: number, act: () => void][] = [
    ["quick", "search", 17, openQuick],
    ["activity", "history", 18, () => void ctx.openSettings("activity")],
    ["open-settings", "settings", 19, () => void ctx.openSettings("models")],
  ];
  for (const [id, glyph, size, act] of tools) {
    byId(id).prepend(element(icon(glyph, size)));
    byId(id).addEventListener("click", act);
  }
  byId("skip").addEventListener("click", event => {
    event.preventDefault();
    byId("stage").focus();
  });
  document.addEventListener("close", returnFocus, true);
  dropBrokenPictures(document);
  pressOnce();
  stepByField();
  addEventListener("keydown", event => {
    if (commandOf(event) !== "k" || document.querySelector("dialog[open]")) return;
    event.preventDefault();
    openQuick();
  });
}

function firstLibrary(seedBooks: Book[], catalog: { books: Book[]; revision: string } | undefined): Library {
  return {
    books: [...cloneTree(seedBooks), ...(catalog?.books ?? [])],
    bonds: [],
    saves: [],
    drafts: [],
    office: {},
    settings: { siteCatalogRevision: catalog?.revision } as Settings,
  };
}

function byId(id: string): HTMLElement {
  const found = document.getElementById(id);
  if (!found) throw new Error(`The page has no #${id}.`);
  return found;
}
