import type { ChatRequest } from "../../contract/chat";
import { cloneTree } from "../../contract/clone-tree";
import type { Book, Library, Save } from "../../contract/library";
import { openDialog } from "../../kit/dialogs";
import { icon } from "../../kit/icons";
import { html } from "../../kit/markup";
import type { PageContext, ReaderNav } from "../../kit/page-context";
import { createWrites } from "../../library/writes";
import { publicWorld } from "../../story/package-world";
import { holdPlaytest } from "./author-dialogs";

/** Plays a draft as its readers will, in a library of its own that goes with the window. */
export function readerPreview(ctx: PageContext, draft: Book): void {
  const book = publicWorld(draft);
  if (book.nodes.length === 0) throw new Error("请先添加开场节点。");
  const db: Library = {
    books: [book],
    saves: [],
    bonds: [],
    drafts: [],
    office: {},
    settings: cloneTree(ctx.db.settings),
  };
  const ended = new AbortController();
  const stopping = (signal?: AbortSignal) => (signal ? AbortSignal.any([signal, ended.signal]) : ended.signal);
  const save = async () => {};
  let redraw = () => {};
  let close: (() => Promise<void>) | undefined;
  const page: PageContext = {
    ...ctx,
    db,
    root: document.createElement("div"),
    save,
    writes: createWrites(db, save),
    api: {
      ...ctx.api,
      chat: (request: ChatRequest) => ctx.api.chat({ ...request, signal: stopping(request.signal) }),
      generateMessageMedia: wish => ctx.api.generateMessageMedia({ ...wish, signal: stopping(wish.signal) }),
    },
    go: () => ctx.toast("试玩中的关系保存在本次预览。"),
    openBond: () => ctx.toast("试玩中的关系保存在本次预览。"),
    openSettings(tab) {
      const settings = ctx.openSettings(tab);
      settings.addEventListener("close", () => {
        db.settings = cloneTree(ctx.db.settings);
        redraw();
      });
      return settings;
    },
  };

  function read(saveId: string): void {
    const played = db.saves.find(({ id }) => id === saveId);
    if (!played || ended.signal.aborted) return;
    close ??= openReader();
    const leave = () => void close?.();
    redraw = () => read(saveId);
    // Also when a reply comes in a save that was left, what is drawn is the present one.
    const nav: ReaderNav = { shelf: leave, detail: leave, read, redraw: () => redraw() };
    ctx.showReader(page, played, nav);
  }

  function openReader(): () => Promise<void> {
    const reader = openDialog(html`
      <dialog class="la-reader" aria-label="玩家视角试玩" tabindex="-1">
        <header><h2>玩家视角试玩</h2><button type="button" class="wr-btn text" data-end aria-label="关闭">${icon("x", 18)}</button></header>
        <div class="module"></div>
      </dialog>`);
    page.root = reader.querySelector(".module") as HTMLElement;
    reader.addEventListener("close", () => ended.abort());
    return holdPlaytest(reader, () => db.saves.some(hasWords));
  }

  ctx.startPlaythrough(page, book, read);
}

/** What somebody writes of their own, in place of a model. */
const hasWords = ({ turns, input, handwritten }: Save): boolean =>
  !!(input?.trim() || handwritten?.text) || turns.some(({ kind }) => kind === "handwritten");
