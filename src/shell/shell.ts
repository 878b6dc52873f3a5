import type { DesktopBridge, ReplicaInput, TextFile } from "../../contract/bridge";
import { cloneTree } from "../../contract/clone-tree";
import type { Book, Library, Settings } from "../../contract/library";
import { modal, returnFocus, toast } from "../kit/dialogs";
import { failureText, markShown, showFailure } from "../kit/failures";
import { icon } from "../kit/icons";
import { element, esc, fill, html } from "../kit/markup";
import type { PageContext, PageKey, SettingsTab } from "../kit/page-context";
import { showWhenTypeset } from "../kit/typefaces";
import { localize } from "../languages/localize";
import { inTurn } from "../library/in-turn";
import { createWrites } from "../library/writes";
import { createClosing, type OfficeWork } from "./closing";
import { acceptDroppedBooks } from "./incoming";
import { createLibraryLink, type LibraryLink } from "./library-link";
import { createModelCalls } from "./model-calls";
import { quick } from "./quick";
import { createSaveQueue } from "./save-queue";
import { settings } from "./settings";

export interface Page {
  key: PageKey;
  label: string;
  render(ctx: PageContext): void;
}

/** What the window's start needs of the pages and services beside the shell. */
export interface ShellParts {
  desktop: DesktopBridge;
  /** In the order of the rail. */
  pages: Page[];
  seedBooks: Book[];
  office: Omit<OfficeWork, "resume"> & { start(ctx: PageContext): void };
  /** Conversational play and the studio open in windows of their own. Without them no page offers either. */
  hasGuestWindows: boolean;
  importWorld(ctx: PageContext, source?: TextFile): Promise<Book | null>;
  showImportedWorld(ctx: PageContext, book: Book, wasOnShelf: boolean): void;
  openBond(ctx: PageContext, bondId: string): void;
  openCharacterLibrary(ctx: PageContext): void;
  mountCharacterStudio(ctx: PageContext, host: HTMLElement): void;
  connectCompanion(ctx: PageContext, refreshBonds: () => void): void;
  connectReplica(ctx: PageContext, desktop: DesktopBridge, refresh: () => void, texts: LibraryLink): void;
  watchLetters(ctx: PageContext): void;
}

const defaults = {
  connections: [],
  routes: {},
  reduceMotion: false,
  fontScale: 100,
  autoBackup: true,
  uiLanguage: "zh",
  generationLanguage: "",
  usage: [],
} satisfies Partial<Settings>;

export async function boot(parts: ShellParts): Promise<void> {
  try {
    await start(parts);
  } catch (error) {
    console.error(error);
    fill(byId("stage"), html`<p class="ui-error boot-failure" role="alert">资料库未能打开：${failureText(error)}</p>`);
  }
}

async function start(parts: ShellParts): Promise<void> {
  const { desktop, pages } = parts;
  const link = createLibraryLink(desktop);
  const { db: stored, initialCatalog, ...info } = await link.load();
  const db = stored ?? firstLibrary(parts.seedBooks, initialCatalog);
  db.settings = { ...structuredClone(defaults), ...db.settings, appVersion: info.version } as Settings;

  const queue = createSaveQueue(
    () => link.save(db),
    error => {
      toast(`保存失败：${failureText(error)}`, "error");
      markShown(error);
    },
  );
  await queue.save();
  const models = createModelCalls({ desktop, db, save: queue.save });
  const office = { ...parts.office, resume: () => parts.office.start(ctx) };
  const closing = createClosing({ desktop, models, office, queue, reload: () => location.reload() });

  const sections = new Map<PageKey, HTMLElement>();
  const scrolls = new Map<PageKey, number>();
  const stageArea = byId("stage");
  let active: PageKey = "worlds";

  const ctx: PageContext = {
    db,
    info,
    root: stageArea,
    api: { ...desktop, chat: models.chat, generateMessageMedia: models.generateMessageMedia },
    save: queue.save,
    writes: createWrites(db, queue.save),
    go: navigate,
    openReplica: parts.hasGuestWindows ? openReplica : undefined,
    icon,
    esc,
    modal,
    toast,
    openSettings(tab?: SettingsTab) {
      const dialog = settings(ctx, tab);
      // What the reader offers depends on there being a model.
      dialog.addEventListener("close", refreshWhenActive("worlds"));
      return dialog;
    },
    prefs,
    refresh: () => go(active),
    openBond: bondId => parts.openBond(ctx, bondId),
    openChapterEditor(draft) {
      db.settings.authorEditor = { draftId: draft.id, tab: "scene", node: draft.book.opening };
      go("create");
    },
    importWorld,
    restore: closing.restore,
    mountCharacterStudio: host => parts.mountCharacterStudio(ctx, host),
    openCompanion: async () => {
      throw new Error("请先从存档邀请角色，或恢复已归档的羁绊。");
    },
    openCompanionHire: () => toast("请先恢复该角色。", "error"),
  };

  /** The page in front. */
  let shown = ctx;

  function navigate(key: PageKey): void {
    if (key === "create" && ctx.openReplica) void ctx.openReplica({ kind: "studio" });
    else go(key);
  }

  function go(key: PageKey): void {
    const page = pages.find(one => one.key === key);
    const section = sections.get(key);
    if (!page || !section) return;
    scrolls.set(active, stageArea.scrollTop);
    active = key;
    for (const [other, area] of sections) area.hidden = other !== key;
    for (const link of document.querySelectorAll<HTMLElement>(".rail-link")) {
      if (link.dataset.page === key) link.setAttribute("aria-current", "page");
      else link.removeAttribute("aria-current");
    }
    document.documentElement.dataset.surface = key;
    stageArea.setAttribute("aria-label", page.label);
    const pageContext: PageContext = { ...ctx, root: section, refresh: () => page.render(pageContext) };
    shown = pageContext;
    shown.refresh();
    section.classList.remove("enter");
    requestAnimationFrame(() => section.classList.add("enter"));
    stageArea.scrollTop = scrolls.get(key) ?? 0;
    db.settings.lastPage = key;
    // The save queue tells the user of a failure.
    queue.save().catch(() => {});
  }

  async function openReplica(input: ReplicaInput): Promise<void> {
    try {
      await desktop.openReplica(input);
    } catch (error) {
      showFailure(ctx, error);
    }
  }

  /** Files that arrive together ask one after another, each against the shelf that the one before has left. */
  function importWorld(source?: TextFile): Promise<Book | null> {
    return source ? inTurn(parts, () => importOne(source)) : importOne();
  }

  async function importOne(source?: TextFile): Promise<Book | null> {
    const before = new Set(db.books);
    try {
      const book = await parts.importWorld(ctx, source);
      if (book?.catalogKind === "character") parts.openCharacterLibrary(ctx);
      else if (book) parts.showImportedWorld(ctx, book, before.has(book));
      return book;
    } catch (error) {
      showFailure(ctx, error);
      return null;
    }
  }

  function prefs(): void {
    const { reduceMotion, highContrast, muted, fontScale, uiLanguage } = db.settings;
    const root = document.documentElement;
    root.classList.toggle("reduce-motion", !!reduceMotion);
    root.classList.toggle("high-contrast", !!highContrast);
    root.lang = uiLanguage === "zh" ? "zh-CN" : uiLanguage;
    root.dir = uiLanguage === "ar" || uiLanguage === "ur" ? "rtl" : "ltr";
    if (muted) speechSynthesis.cancel();
    for (const call of [
      desktop.setMuted(!!muted),
      desktop.zoom((Number(fontScale) || 100) / 100),
      localize(uiLanguage),
    ])
      call.catch(console.error);
  }

  const refreshWhenActive =
    (...keys: PageKey[]) =>
    () => {
      if (keys.includes(active)) shown.refresh();
    };
  parts.connectCompanion(ctx, refreshWhenActive("bonds"));
  buildRail();
  ctx.root = sections.get("worlds") ?? stageArea;
  buildTools();
  desktop.onIncoming(file => void importWorld(file));
  desktop.onClose(() => void closing.ask());
  acceptDroppedBooks(importWorld, toast);
  parts.connectReplica(ctx, desktop, refreshWhenActive("worlds", "create"), link);
  prefs();
  const { lastPage } = db.settings;
  go(pages.find(page => page.key === lastPage && page.key !== "create")?.key ?? "worlds");
  // The sea and the name have been there while the library was read.
  for (const area of [byId("primary"), stageArea]) void showWhenTypeset(area);
  office.start(ctx);
  parts.watchLetters(ctx);
  await desktop.ready();

  function buildRail(): void {
    for (const { key, label } of pages) {
      const link = element(html`
        <button type="button" class="rail-link" data-page="${key}" title="${label}" aria-label="${label}">
          ${icon(key)}<span>${label}</span>
        </button>`);
      link.addEventListener("click", () => navigate(key));
      byId("primary").append(link);
      const section = element(html`<section class="module" data-module="${key}" hidden></section>`);
      stageArea.append(section);
      sections.set(key, section);
    }
    byId("boot").remove();
  }

  function buildTools(): void {
    const openQuick = () => quick({ ctx, pages, navigate, go });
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
      stageArea.focus();
    });
    document.addEventListener("close", returnFocus, true);
    addEventListener("keydown", event => {
      if (
        event.key.toLowerCase() !== "k" ||
        !(event.ctrlKey || event.metaKey) ||
        document.querySelector("dialog[open]")
      )
        return;
      event.preventDefault();
      openQuick();
    });
  }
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
