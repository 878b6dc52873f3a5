import { cloneTree, isSameTree } from "../../contract/clone-tree";
import type { Book, Draft } from "../../contract/library";
import { writeInto } from "../../kit/field-steps";
import { html } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { openingWidget, openSiteWidget } from "../../kit/site-widget";
import { ensureStudioDraft } from "../../service/replica-studio-drafts";
import { portableWorld } from "../../story/author-model";
import { withEmbeddedMedia } from "../../story/embedded-media";
import { fileName, startOf } from "../../story/plain-text";
import { importWebsiteConfig, MAX_CONFIG_LENGTH, ordinaryDraft } from "../../story/site-config-draft";
import { websiteConfig } from "../../story/site-config-export";
import { latestBooks } from "../../story/world-engine";
import { ask, cancel } from "./author-dialogs";
import {
  addChoice,
  addNext,
  addNode,
  addPerson,
  duplicate,
  inStep,
  nodeOf,
  remix,
  removeAsset,
  removeNode,
  removePerson,
  starterDraft,
} from "./book-edits";
import { editFlags } from "./choice-conditions";
import { advancedTabs, type DraftEditor, type EditorTab, restoreCheckpoint, stepBack } from "./draft-editor";
import { preview } from "./playtest";
import { locateError, publishDraft, showVersion, validateDraft, versionsOf } from "./publish-draft";
import { readerPreview } from "./reader-playtest";
import { websiteAssistant } from "./site-config-assistant";
import { changeSiteRow, findSiteRow } from "./site-config-form";
import { writeWorld } from "./world-files";
import { rulesAction } from "./world-rules";
import { aiHelp, type HelpKind, type HelpTarget } from "./writing-help";

/** The creation page, as its buttons see it. */
export interface CreationPage {
  ctx: PageContext;
  section: HTMLElement;
  /** Absent where the drafts lie. */
  editor?: DraftEditor;
  /** Opens a draft. */
  enter(draft: Draft): void;
  /** Goes back to where the drafts lie. */
  leave(): Promise<void>;
  render(): void;
  /** Counts a change as a step, and saves it when the author pauses. They may have gone on to another draft. */
  changed(draft: Draft, how?: { isDrawn?: boolean; isStep?: boolean }): void;
  /** Shows a new or moved row of settings, ready to be written in. */
  openRow(id: string): void;
}

type Act = (page: CreationPage, id: string) => unknown;
type Table = Record<string, Act>;

const withEditor =
  (act: (editor: DraftEditor, id: string, page: CreationPage) => unknown): Act =>
  (page, id) =>
    page.editor && act(page.editor, id, page);

/** For what changes the book and has to be seen. An act that makes something gives the field to go on with. */
const edit = (act: (book: Book, id: string, editor: DraftEditor) => unknown): Act =>
  withEditor((editor, id, page) => {
    const path = act(editor.draft.book, id, editor);
    page.changed(editor.draft, { isDrawn: true });
    if (typeof path === "string") writeIn(page.section, path);
  });

/** Where the drafts lie. */
const drafts: Table = {
  new: page => beginEmpty(page, "simple"),
  "new-advanced": page => beginEmpty(page, "advanced"),
  template: page => begin(page, starterDraft()),
  async "site-import"(page) {
    const { ctx } = page;
    const file = await ctx.api.openText({ extensions: ["json"] });
    if (!file) return;
    const draft = importWebsiteConfig(file.text);
    if (!page.editor) return begin(page, draft);
    // While the file was chosen, the author has opened another draft, and goes on there.
    await ctx.writes.insert(ctx.db.drafts, draft);
    ctx.toast("网站配置已导入到「我的草稿」。");
  },
  async import({ ctx, render }) {
    await ctx.importWorld();
    render();
  },
  edit({ ctx, enter }, id) {
    const draft = ctx.db.drafts.find(one => one.id === id);
    if (draft) enter(draft);
  },
  "edit-shelf": async ({ ctx, enter }, id) => enter(await ensureStudioDraft(ctx, id)),
  async copy(page, id) {
    const book = latestBooks(page.ctx.db.books).find(one => one.id === id);
    if (book) await begin(page, remix(book));
  },
};

async function begin(page: CreationPage, draft: Draft): Promise<void> {
  await page.ctx.writes.insert(page.ctx.db.drafts, draft);
  page.enter(draft);
  page.changed(draft);
}

async function beginEmpty(page: CreationPage, mode: Draft["mode"]): Promise<void> {
  await begin(page, ordinaryDraft(mode));
  writeIn(page.section, "book.title");
}

/** Around every tab of an open draft. */
const head: Table = {
  back: page => page.leave(),
  tab: withEditor((editor, id, { section, render }) => {
    editor.tab = id as EditorTab;
    render();
    section.querySelector<HTMLElement>(".la-tabs [aria-current]")?.focus({ preventScroll: true });
  }),
  simple: setMode("simple"),
  advanced: setMode("advanced"),
  undo: step("undo"),
  redo: step("redo"),
  duplicate: withEditor(({ draft }, _id, page) => begin(page, duplicate(draft))),
  checkpoint: withEditor(async ({ draft }, _id, { ctx, changed }) => {
    // It may hold words that have gone from the draft since.
    const note = html`<p>现在的草稿会替换上一个恢复点。</p>`;
    if (draft.checkpoint && (await ask("保留恢复点", note, [cancel, ["replace", "替换", true]])) !== "replace") return;
    await ctx.writes.change(draft, { checkpoint: cloneTree(draft.book) });
    changed(draft, { isDrawn: true, isStep: false });
    ctx.toast("已保留草稿恢复点。");
  }),
  restore: withEditor(async (editor, _id, { changed }) => {
    const note = html`<p>当前修改可通过撤销取回。</p>`;
    if ((await ask("恢复草稿", note, [cancel, ["restore", "恢复", true]])) !== "restore") return;
    restoreCheckpoint(editor);
    changed(editor.draft, { isDrawn: true, isStep: false });
  }),
  "site-ai": withEditor(({ draft }, _id, page) => websiteAssistant(page.ctx, draft, redrawn(page, draft))),
  preview: withEditor(({ draft }, _id, { ctx }) => preview(ctx, draft)),
  "site-play": withEditor(async ({ draft }, _id, { ctx }) => {
    await ctx.save(ctx.db.drafts);
    readerPreview(ctx, draft.book);
  }),
};

function setMode(name: Draft["mode"]): Act {
  return withEditor((editor, _id, { changed }) => {
    const { draft } = editor;
    draft.mode = name;
    if (name === "simple" && advancedTabs.includes(editor.tab as never)) editor.tab = "details";
    // It isn't in the book: a step back would change nothing, and those forth would be lost.
    changed(draft, { isDrawn: true, isStep: false });
  });
}

function step(direction: "undo" | "redo"): Act {
  return withEditor((editor, _id, { changed }) => {
    if (stepBack(editor, direction)) changed(editor.draft, { isDrawn: true, isStep: false });
  });
}

/** For tools that change the draft when they are done. */
const redrawn = (page: CreationPage, draft: Draft) => () => page.changed(draft, { isDrawn: true });

const details: Table = {
  "clear-cover": edit(book => {
    inStep(book, () => (book.cover = ""));
  }),
};

const scene: Table = {
  "select-node": withEditor((editor, id, { render }) => {
    editor.nodeId = id;
    render();
  }),
  "add-node": edit((book, _id, editor) => {
    editor.nodeId = addNode(book).id;
    return `node.${editor.nodeId}.title`;
  }),
  "add-path": edit((book, id, editor) => {
    const node = nodeOf(book, id);
    if (node) editor.nodeId = addNext(book, node).id;
    return `node.${editor.nodeId}.title`;
  }),
  "del-node": removal("移除此节点，同时移除指向它的选项。", removeNode),
  "add-choice": edit((book, id) => {
    const node = nodeOf(book, id);
    if (!node) return "";
    addChoice(node);
    return `choice.${node.id}.${node.choices.length - 1}.label`;
  }),
  "del-choice": edit((book, place, { nodeId }) => {
    nodeOf(book, nodeId)?.choices.splice(Number(place), 1);
  }),
  flags: withEditor(({ draft, nodeId }, place, page) => {
    const choiceNow = () => {
      const choice = draft.book.nodes.find(({ id }) => id === nodeId)?.choices[Number(place)];
      if (!choice) throw new Error("这个选项已经移除。");
      return choice;
    };
    editFlags(page.ctx, `${draft.id} ${nodeId} ${place}`, choiceNow, redrawn(page, draft));
  }),
  ai: help("开场候选", "node", ({ nodes }, id) => {
    const record = nodes.find(one => one.id === id);
    return { title: record?.title ?? "", record, property: "text" };
  }),
  "preview-here": withEditor(({ draft }, id, { ctx }) => preview(ctx, draft, id)),
};

const people: Table = {
  "add-person": edit(book => `person.${addPerson(book).id}.name`),
  "del-person": removal("移除此角色及剧情节点中的相遇引用。", removePerson),
  "clear-avatar": edit((book, id) => {
    delete book.characters.find(one => one.id === id)?.avatar;
  }),
  "ai-person": help("人物语气", "person", ({ characters }, id) => {
    const record = characters.find(one => one.id === id);
    return { title: record?.name ?? "", record, property: "description" };
  }),
};

const media: Table = {
  "del-asset": removal("移除此素材及剧情节点中的引用。", removeAsset),
};

function removal(note: string, remove: (book: Book, id: string) => unknown): Act {
  return withEditor(async (editor, id, { changed }) => {
    if (!(await confirmRemoval("确认移除", note, "确认移除"))) return;
    const { book } = editor.draft;
    if (inStep(book, () => remove(book, id)) === false) return;
    if (!book.nodes.some(one => one.id === editor.nodeId)) editor.nodeId = book.opening ?? "";
    changed(editor.draft, { isDrawn: true });
  });
}

async function confirmRemoval(title: string, note: string, label: string): Promise<boolean> {
  return (await ask(title, html`<p>${note}</p>`, [cancel, ["remove", label, true]])) === "remove";
}

/** A model writes on in a text of the book. Where it has a field on the page, its path begins with `owner`. */
function help(
  kind: HelpKind,
  owner: string,
  find: (book: Book, id: string) => { title: string; record?: object; property: string },
): Act {
  return withEditor(({ draft }, id, page) => {
    const { ctx, section, changed } = page;
    const now = () => find(draft.book, id);
    const path = `[data-path="${owner}.${CSS.escape(id)}.${now().property}"]`;
    // A copy of the draft has the same nodes.
    const box = () => (page.editor?.draft === draft ? section.querySelector<HTMLTextAreaElement>(path) : null);
    const target: HelpTarget = {
      title: now().title,
      read() {
        const { record, property } = now();
        // With the line ends of its field, or what is selected there would be elsewhere.
        return record && String((record as Record<string, unknown>)[property] ?? "").replace(/\r\n?/g, "\n");
      },
      selected() {
        const { selectionStart: start = 0, selectionEnd: end = 0 } = box() ?? {};
        return end > start ? { start, end } : undefined;
      },
      write(text) {
        const { record, property } = now();
        const field = box();
        // Other words stand at the place of what was selected, and nobody sees that they still would be.
        if (field) return writeInto(field, text, 0);
        if (record) inStep(draft.book, () => Object.assign(record, { [property]: text }));
        changed(draft, { isDrawn: true });
      },
    };
    return aiHelp(ctx, draft, { target, about: `${draft.id} ${id}`, kind, scope: section });
  });
}

/** The tabs of what an author sets for the site. */
const siteConfig: Table = {
  "site-add": changeRow("add"),
  "site-up": changeRow("up"),
  "site-down": changeRow("down"),
  "site-remove": withEditor(async ({ draft }, id, { changed }) => {
    const meant = findSiteRow(draft.book, id);
    if (!(await confirmRemoval("移除创作条目", "移除后可以撤销。", "移除"))) return;
    // The studio may have put another one in its place.
    if (!isSameTree(findSiteRow(draft.book, id), meant)) throw new Error("创作条目已在另一窗口改动，请重新选择。");
    changeSiteRow(draft.book, "remove", id);
    changed(draft, { isDrawn: true });
  }),
  "site-widget": withEditor(({ draft }, _id, { ctx }) => tryWidget(ctx, draft.book)),
};

function changeRow(action: "add" | "up" | "down"): Act {
  return withEditor(({ draft }, id, { changed, openRow }) => {
    const row = changeSiteRow(draft.book, action, id);
    changed(draft, { isDrawn: true });
    if (row) requestAnimationFrame(() => openRow(row));
  });
}

const ruleTools = [
  ...["openings", "identity", "entry", "panel", "narration", "batch", "compare", "legacy"].map(name => `rules-${name}`),
  ...["identity", "entry", "panel"].map(name => `rules-remove-${name}`),
];

const structure: Table = {
  ...Object.fromEntries(
    ruleTools.map(key => [
      key,
      withEditor(({ draft }, id, page) => rulesAction(key, id, page.ctx, draft, redrawn(page, draft))),
    ]),
  ),
  "ai-entry": help("世界设定", "entry", ({ worldEntries }, id) => {
    const record = worldEntries?.find(one => one.id === id);
    return { title: record?.name ?? "", record, property: "text" };
  }),
};

const publish: Table = {
  validate: withEditor(async (editor, _id, page) => {
    await validateDraft(editor);
    showReport(page);
  }),
  publish: withEditor((editor, _id, page) => publishDraft(page.ctx, editor).finally(() => showReport(page))),
  locate: withEditor((editor, place, { section, render }) => {
    locateError(editor, Number(place));
    render();
    section.querySelector<HTMLElement>("[data-panel] :is(input:not([type=file]), textarea)")?.focus();
  }),
  export: withEditor(({ draft }, _id, { ctx }) => writeWorld(ctx, draft.book)),
  "site-export": withEditor(({ draft }, _id, { ctx }) => exportConfig(ctx, draft)),
  "export-version": withVersion((ctx, book) => writeWorld(ctx, book)),
  "inspect-version": withVersion(showVersion),
};

function showReport({ section, render }: CreationPage): void {
  render();
  section.querySelector(".la-report")?.scrollIntoView({ block: "nearest" });
}

function withVersion(act: (ctx: PageContext, book: Book) => unknown): Act {
  return withEditor(({ draft }, version, { ctx }) => {
    const book = versionsOf(ctx, draft.book).find(one => String(one.version) === version);
    return book && act(ctx, book);
  });
}

/** Goes on in a field; a proposed name gives way to what is typed. */
function writeIn(section: HTMLElement, path: string): void {
  const field = section.querySelector<HTMLInputElement>(`[data-path="${CSS.escape(path)}"]`);
  field?.focus();
  field?.select();
}

function tryWidget(ctx: PageContext, book: Book): void {
  const widget = openingWidget(book);
  if (!widget?.html.trim()) {
    ctx.toast("请先填写开场 HTML。");
    return;
  }
  openSiteWidget(ctx, {
    ...widget,
    title: "草稿开场组件",
    initialState: {},
    onApply: text => ctx.toast(`返回的开场内容：${text}`),
  });
}

async function exportConfig(ctx: PageContext, draft: Draft): Promise<void> {
  const book = await withEmbeddedMedia(await portableWorld(draft.book));
  const text = JSON.stringify(websiteConfig({ ...draft, book }), null, 2);
  if (text.length > MAX_CONFIG_LENGTH) {
    const note = html`<p>配置超过 32 MiB，导入时会被拒绝。可先移除较大的图片，或改为导出 .ltworld。</p>`;
    if ((await ask("导出网站配置", note, [cancel, ["export", "仍然导出"]])) !== "export") return;
  }
  const name = `${startOf(fileName(draft.book.title || "作品"), 80)}.json`;
  if (await ctx.api.saveText({ name, text, extensions: ["json"] })) ctx.toast("已导出网站配置。");
}

/** What each button of the page does, by its name. */
export const creationActs: Table = {
  ...drafts,
  ...head,
  ...details,
  ...scene,
  ...people,
  ...media,
  ...siteConfig,
  ...structure,
  ...publish,
};
