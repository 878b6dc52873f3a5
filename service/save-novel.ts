import type { Chat } from "../contract/chat";
import type { Library, Save, Settings, Turn } from "../contract/library";
import { type Fields, isRecord } from "../contract/loose-values";
import { pictureTypes } from "../contract/media-path";
import type { IllustrationPlace, Novel, NovelChapter, OpenedNovel } from "../contract/novel";
import { html, trusted } from "../kit/markup";
import type { PageApi } from "../kit/page-context";
import { takeStates } from "../kit/reply-text";
import { isCharacterCard } from "../story/book-kind";
import { withEmbeddedMedia } from "../story/embedded-media";
import { markupText } from "../story/markup-text";
import { validAssetURL } from "../story/package-world";
import { endOf, fileName, startOf } from "../story/plain-text";
import { choiceNumber } from "../story/world-scene";
import type { ServiceContext } from "./service-request";

/** A stored novel, with the pictures that it had when it was saved. */
interface Manuscript extends Novel {
  art?: Art;
}

interface Art {
  /** The novel's pictures, each once. */
  files: { type: string; url: string }[];
  /** `file` is the picture's place in that list. */
  placements: (IllustrationPlace & { name?: string; file: number })[];
}

interface Illustration {
  id: string;
  type: string;
  /** A data address. */
  url: string;
  name?: string;
}

/** By turn id. */
type Illustrations = Map<string, Illustration[]>;

type Context = Pick<ServiceContext, "db" | "writes" | "loadMedium"> & { api: Pick<PageApi, "chat" | "saveText"> };

interface Sources {
  ctx: Context;
  /** Whose the model calls are. */
  owner: Save | Manuscript;
  stored?: Manuscript;
  save?: Save;
}

const UNTITLED = "未题名章节";
const TURNS_IN_CHAPTER = 4;
const CHAPTER_LENGTH = 6500;
const PIECE_LENGTH = 6000;
const LEAD_IN_LENGTH = 1300;

/** Runs one action of the novel editor for a save that is being played, or was when the editor opened. */
export async function novelRequest(
  ctx: Context,
  save: Save | undefined,
  data: unknown = {},
  signal?: AbortSignal,
): Promise<unknown> {
  const isOpening = !isRecord(data) || data.action === "open";
  const isThere = save && !save.replicaDeleted && ctx.db.saves.includes(save);
  if (!save || isCharacterCard(save.book) || (isOpening && !isThere))
    throw new Error("请选择汐屿轮回中的正式作品存档。");
  const stored = findManuscript(ctx.db, save.id);
  if (stored?.bookId && stored.bookId !== save.bookId) throw new Error("此稿的作品与存档不一致。");
  return answer({ ctx, owner: save, stored, save }, data, signal);
}

/** The same for a stored novel, whose save may be gone. */
export async function savedNovelRequest(
  ctx: Context,
  saveId: string,
  data: unknown = {},
  signal?: AbortSignal,
): Promise<unknown> {
  const stored = findManuscript(ctx.db, saveId);
  if (!stored) throw new Error("找不到这份已保存的书稿。");
  const save = ctx.db.saves.find(
    one => one.id === saveId && (!stored.bookId || one.bookId === stored.bookId) && !isCharacterCard(one.book),
  );
  return answer({ ctx, owner: save ?? stored, stored, save }, data, signal);
}

const manuscriptsIn = ({ novelManuscripts }: Settings): Manuscript[] =>
  Array.isArray(novelManuscripts) ? novelManuscripts : [];

const findManuscript = (db: Library, saveId: string): Manuscript | undefined =>
  manuscriptsIn(db.settings).find(one => one.saveId === saveId);

async function answer(
  { ctx, owner, stored, save }: Sources,
  data: unknown,
  signal: AbortSignal | undefined,
): Promise<unknown> {
  const fields = isRecord(data) ? data : {};
  const { action } = fields;
  if (action === "stop") {
    jobsOf(owner).get(String(fields.job))?.abort();
    return {};
  }
  const novel = assemble(stored, save, fields);
  const turnIds = novel.chapters.flatMap(chapter => chapter.turnIds);
  const imagesOf = (ids: string[]) => manuscriptImages(ids, stored?.art, save);
  if (action === "open") return opened(novel, imagesOf(turnIds), ctx.db.settings.connections.length > 0);
  if (action === "image") {
    const ids = turnIds.filter(id => id === fields.turnId);
    const found = [...imagesOf(ids).values()].flat().find(image => image.id === fields.id);
    if (!found) throw new Error("这幅插图已从当前存档撤下。");
    return { url: found.url };
  }
  if (fields.revision !== novel.revision) throw new Error("文稿已在另一窗口更新，请复制本次修改并重新打开。");
  if (action === "polish") return { text: await polish(ctx.api.chat, owner, novel, fields, signal) };
  if (action !== "save" && action !== "export") throw new Error("未知小说操作。");

  const images = imagesOf(turnIds);
  const edited = withEdits(novel, images, fields);
  if (action === "save") return { revision: await commit(ctx, { ...edited, art: snapshotArt(images) }) };
  return { saved: await exportManuscript(ctx, edited, images, fields.format) };
}

/**
 * The novel as it stands now: what was stored, then chapters for the turns that came since. Those of a deleted save are
 * only for an editor that was open before.
 */
function assemble(stored: Manuscript | undefined, save: Save | undefined, { action, chapters: sent }: Fields): Novel {
  const written = stored?.chapters ?? [];
  const isOpen = action !== "open" && !(Array.isArray(sent) && sent.length === written.length);
  const fresh = save && (isOpen || !save.replicaDeleted) ? sourceChapters(save, written) : [];
  const chapters = [...written, ...fresh];
  if (chapters.length === 0) throw new Error("这个存档还没有可整理的剧情。");
  return {
    saveId: stored?.saveId ?? save?.id ?? "",
    bookId: stored?.bookId ?? save?.bookId ?? "",
    source: save?.name || stored?.source || "已保存书稿",
    title: stored?.title ?? save?.book.title ?? "",
    revision: stored?.revision ?? 0,
    chapters,
    excluded: stored?.excluded ?? [],
  };
}

/** Gathers turns into chapters, but those that a written chapter already holds. */
export function sourceChapters(save: Save, written: NovelChapter[]): NovelChapter[] {
  const used = new Set(written.flatMap(chapter => chapter.turnIds));
  const chapters: NovelChapter[] = [];
  let current: NovelChapter | undefined;
  for (const [index, turn] of save.turns.entries()) {
    if (used.has(turn.id)) {
      current = undefined;
      continue;
    }
    const text = turnText(save, turn, index);
    if (!text) continue;
    const fits =
      current?.title === turn.title &&
      current.turnIds.length < TURNS_IN_CHAPTER &&
      current.text.length + text.length <= CHAPTER_LENGTH;
    if (current && fits) {
      current.turnIds.push(turn.id);
      current.text += `\n\n${text}`;
    } else {
      current = { id: turn.id, title: turn.title || UNTITLED, text, turnIds: [turn.id] };
      chapters.push(current);
    }
  }
  return chapters;
}

function turnText(save: Save, turn: Turn, index: number): string {
  const said = turn.replicaQuery ?? turn.action;
  // Nobody reads in a novel by which number a choice was taken.
  const action = turn.replicaHideQuery ? "" : prose(choiceNumber(said) ? turn.action : said);
  const body = turn.replicaHideAnswer ? "" : narration(index === 0 ? openingText(save, turn) : turn.text);
  return [action, body].filter(Boolean).join("\n\n");
}

/** A reply without the state lines that its author keeps in it. */
export function narration(reply: string): string {
  const { text, states } = takeStates(reply);
  return prose(states.length ? text.replace(WIDE_GAP, "\n\n") : reply);
}

/** An imported transcript has an opening of its own. */
function openingText(save: Save, first: Turn): string {
  if (save.replicaOpening) return save.replicaOpening;
  return save.turns[1]?.kind === "import" ? "" : first.text;
}

const PAGE_CODE = /```(?:html?|css|javascript|js)[^\S\n]*\n[\s\S]*?```/gi;
const WIDE_GAP = /\n(?:[ \t]*\n){2,}/g;
const LOOKS_LIKE_TAG = /<[a-z][a-z0-9-]*[\s/>]/i;

/** The narration of a turn, without the page code and the tags that a reply may carry. */
export function prose(value: unknown): string {
  const written = String(value ?? "");
  const story = written.replace(PAGE_CODE, "");
  const text = (story === written ? story : story.replace(WIDE_GAP, "\n\n")).trim();
  if (!LOOKS_LIKE_TAG.test(text)) return text;
  // A tag that never ends would take the rest of the text with it.
  const end = text.lastIndexOf(">") + 1;
  const markup = text.slice(0, end) + text.slice(end).replaceAll("<", "&lt;");
  return markupText(markup).replace(WIDE_GAP, "\n\n").trim();
}

/** The illustrations of these turns: those that the novel was saved with, then those placed in the save since. */
function manuscriptImages(turnIds: string[], art: Art | undefined, save: Save | undefined): Illustrations {
  const images: Illustrations = new Map(turnIds.map(id => [id, []]));
  const add = (turnId: string, { id, type, url, name }: Illustration) => {
    const list = images.get(turnId);
    // Looking through a picture's whole address takes a while, so that comes last.
    if (!list || list.some(one => one.id === id) || !pictureTypes.includes(type) || !validAssetURL(url, type)) return;
    list.push({ id, type, url, name });
  };
  if (Array.isArray(art?.files) && Array.isArray(art.placements))
    for (const { turnId, id, name, file } of art.placements) {
      const picture = Number.isInteger(file) && typeof id === "string" && art.files[file];
      if (picture) add(turnId, { ...picture, id, name });
    }
  for (const turn of save?.turns ?? [])
    for (const item of (!turn.replicaHideAnswer && turn.replyMedia) || [])
      if (item.kind === "image" && item.illustration === true) add(turn.id, item);
  return images;
}

function snapshotArt(images: Illustrations): Art {
  const files = new Map<string, { type: string; url: string; at: number }>();
  const placements: Art["placements"] = [];
  for (const [turnId, list] of images)
    for (const { id, type, url, name } of list) {
      const file = files.get(url) ?? { type, url, at: files.size };
      files.set(url, file);
      placements.push({ turnId, id, name, file: file.at });
    }
  return { files: Array.from(files.values(), ({ type, url }) => ({ type, url })), placements };
}

/** The illustrations of a chapter in reading order, with whether they go into the book. */
function chapterImages({ turnIds }: NovelChapter, images: Illustrations, excluded: IllustrationPlace[]) {
  return turnIds.flatMap(turnId =>
    (images.get(turnId) ?? []).map(({ id, url, name }) => ({
      turnId,
      id,
      url,
      name: name || "章节插图",
      included: !excluded.some(one => one.turnId === turnId && one.id === id),
    })),
  );
}

function opened(novel: Novel, images: Illustrations, model: boolean): OpenedNovel {
  const chapters = novel.chapters.map(chapter => {
    const illustrations = chapterImages(chapter, images, novel.excluded).map(({ url: _, ...rest }) => rest);
    return { ...chapter, illustrations, imageCount: illustrations.filter(one => one.included).length };
  });
  return { ...novel, chapters, model };
}

/** The running calls of a save or stored novel, by job id. */
const runningJobs = new WeakMap<object, Map<string, AbortController>>();

function jobsOf(owner: object): Map<string, AbortController> {
  const jobs = runningJobs.get(owner) ?? new Map();
  runningJobs.set(owner, jobs);
  return jobs;
}

const INSTRUCTION =
  "把玩家这条时间线的行动与剧情整理为可出版的连贯小说。保留原作语言、已有视角、人物、事件、对话与结局，融入玩家抉择，删去界面用语，不虚构后续剧情。仅返回当前片段的完整小说正文，不要增添标题或说明。";

/** Has a chapter rewritten piece by piece. Nothing is stored: the editor decides what becomes of the text. */
async function polish(
  chat: Chat,
  owner: object,
  novel: Novel,
  { id, text, job, title, preceding }: Fields,
  signal: AbortSignal | undefined,
): Promise<string> {
  const at = novel.chapters.findIndex(chapter => chapter.id === id);
  const chapter = novel.chapters[at];
  if (!chapter || typeof text !== "string" || !text.trim()) throw new Error("本章还没有可整理的正文。");
  if (typeof job !== "string" || !/^[A-Za-z0-9-]{1,80}$/.test(job)) throw new Error("本次整理的编号无效。");
  const jobs = jobsOf(owner);
  if (jobs.has(job)) throw new Error("此章节正在整理。");

  const control = new AbortController();
  const stop = () => control.abort();
  signal?.addEventListener("abort", stop);
  if (signal?.aborted) stop();
  jobs.set(job, control);
  const refuseWhenStopped = () => {
    if (control.signal.aborted) throw new Error("整理已停止。");
  };
  try {
    let leadIn = endOf(
      typeof preceding === "string" ? preceding : (novel.chapters[at - 1]?.text ?? ""),
      LEAD_IN_LENGTH,
    );
    const polished: string[] = [];
    for (const piece of polishPieces(text)) {
      refuseWhenStopped();
      const task = { 作品: novel.title, 本章: title || chapter.title, 衔接前文: leadIn, 当前片段: piece };
      let isCut = false;
      const answer = await chat({
        purpose: "create",
        stream: false,
        signal: control.signal,
        maxTokens: 10_000,
        onCut: () => (isCut = true),
        messages: [
          { role: "system", content: INSTRUCTION },
          { role: "user", content: JSON.stringify(task) },
        ],
      });
      refuseWhenStopped();
      const result = answer.trim();
      if (!result) throw new Error("模型没有返回正文，原稿已保留。");
      // In the place of the whole piece it would take the rest out of the chapter.
      if (isCut) throw new Error("模型没有把这一章写完，原稿已保留。请换一个上下文和输出更长的模型。");
      polished.push(result);
      leadIn = endOf(result, LEAD_IN_LENGTH);
    }
    return polished.join("\n\n");
  } finally {
    jobs.delete(job);
    signal?.removeEventListener("abort", stop);
  }
}

/** Cuts a long text after a line break where there is one. Blank pieces would only make the model invent something. */
export function polishPieces(text: string): string[] {
  const characters = Array.from(text);
  const pieces: string[] = [];
  for (let from = 0; from < characters.length; ) {
    let end = characters.length;
    if (end - from > PIECE_LENGTH) {
      const lineBreak = characters.lastIndexOf("\n", from + PIECE_LENGTH);
      end = lineBreak > from ? lineBreak + 1 : from + PIECE_LENGTH;
    }
    pieces.push(characters.slice(from, end).join(""));
    from = end;
  }
  return pieces.filter(piece => piece.trim());
}

/** The novel with what the editor sent, once that is checked. */
function withEdits(novel: Novel, images: Illustrations, { title: name, chapters, excluded }: Fields): Novel {
  if (!Array.isArray(chapters) || chapters.length !== novel.chapters.length)
    throw new Error("存档已有新章节，请复制本次修改后重新打开。");
  const title = String(name ?? "").trim();
  if (!title || title.length > 200) throw new Error("请填写不超过 200 字的书名。");
  return {
    ...novel,
    title,
    chapters: novel.chapters.map((chapter, at) => withEditedText(chapter, chapters[at])),
    excluded: excluded === undefined ? novel.excluded : readExcluded(excluded, images),
  };
}

function withEditedText({ id, turnIds }: NovelChapter, edited: unknown): NovelChapter {
  const { id: sentId, turnIds: sentTurns, title, text }: Fields = isRecord(edited) ? edited : {};
  const isSame =
    sentId === id &&
    Array.isArray(sentTurns) &&
    sentTurns.length === turnIds.length &&
    turnIds.every((turnId, at) => turnId === sentTurns[at]);
  if (!isSame) throw new Error("章节来源已更新，请重新打开文稿。");
  if (typeof title !== "string" || !title.trim() || typeof text !== "string")
    throw new Error("请填写章节标题和有效正文。");
  return { id, title: title.trim(), text, turnIds };
}

function readExcluded(excluded: unknown, images: Illustrations): IllustrationPlace[] {
  if (!Array.isArray(excluded)) throw new Error("插图选择无效。");
  return excluded.filter(isRecord).flatMap(({ turnId, id }) => {
    const image = images.get(String(turnId))?.find(one => one.id === id);
    return image ? [{ turnId: String(turnId), id: image.id }] : [];
  });
}

/** Stores the novel unless another window was faster, and gives its new revision. */
function commit({ db, writes }: Context, novel: Manuscript): Promise<number> {
  return writes.turn(async writes => {
    const manuscripts = manuscriptsIn(db.settings);
    const stored = manuscripts.find(one => one.saveId === novel.saveId);
    if ((stored?.revision ?? 0) !== novel.revision)
      throw new Error("另一窗口已保存新版本，请复制本次修改并重新打开小说。");
    const revision = novel.revision + 1;
    const others = manuscripts.filter(one => one !== stored);
    await writes.setSetting("novelManuscripts", [...others, { ...novel, revision }]);
    return revision;
  });
}

/** Writes the novel to a file of the user's choice. False when the user chose none. */
async function exportManuscript(
  { api, loadMedium }: Context,
  novel: Novel,
  images: Illustrations,
  format: unknown,
): Promise<boolean> {
  if (format !== "txt" && format !== "html") throw new Error("不支持的小说格式。");
  const text =
    format === "txt" ? novelText(novel) : novelPage(novel, new Map(await withEmbeddedMedia([...images], loadMedium)));
  const path = await api.saveText({ name: `${nameOf(novel)}.${format}`, text, extensions: [format] });
  return path !== null;
}

const nameOf = ({ title }: Novel): string => startOf(fileName(title).replace(/[.\s]+$/, ""), 80) || "小说";

const heading = ({ title }: NovelChapter, index: number): string => `第 ${index + 1} 章　${title}`;

function novelText({ title, chapters }: Novel): string {
  return [title, ...chapters.map((chapter, index) => `${heading(chapter, index)}\n\n${chapter.text}`)].join("\n\n\n");
}

/** One file that opens in any browser, with its pictures in it and nothing from elsewhere. */
function novelPage(novel: Novel, images: Illustrations): string {
  const { title, chapters, excluded } = novel;
  return html`<!doctype html>
<html lang="zh-CN">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:; style-src 'unsafe-inline'; base-uri 'none'">
<title>${title}</title>
<style>${pageStyle}</style>
</head>
<body>
<main>
<h1 dir="auto">${title}</h1>
<nav id="contents">
<h2>目录</h2>
<ol>
${chapters.map((chapter, at) => html`<li><a href="#ch-${at}">${heading(chapter, at)}</a></li>\n`)}</ol>
</nav>
${chapters.map(
  (chapter, at) => html`<section id="ch-${at}">
<h2>${heading(chapter, at)}</h2>
${paragraphs(chapter.text).map(text => html`<p dir="auto">${text}</p>\n`)}${chapterImages(chapter, images, excluded)
  .filter(image => image.included)
  .map(
    ({ url, name }) => html`<figure><img src="${url}" alt="${name}"></figure>\n`,
  )}<a class="back" href="#contents">返回目录</a>
</section>
`,
)}</main>
</body>
</html>
`.toString();
}

/** The page indents by itself, so the blanks that a text begins its lines with would push them in twice. */
const paragraphs = (text: string): string[] =>
  text
    .split(/\n\s*\n/)
    .filter(block => block.trim())
    .map(block => block.replace(/^[^\S\n]+/gm, ""));

const pageStyle = trusted(`
:root { color-scheme: light; }
body { margin: 0; background: #f5f0e4; color: #2b261d; font: 1.125rem/1.9 "Noto Serif SC", "Source Han Serif SC", "Songti SC", SimSun, serif; line-break: strict; text-autospace: normal; text-spacing-trim: trim-start; }
main { max-width: 42rem; margin: 0 auto; padding: 12vh 1.5rem 6rem; }
h1, h2 { line-height: 1.5; text-wrap: balance; }
h1 { margin: 0 0 12vh; text-align: center; font-size: 2.25rem; }
h2 { margin: 0 0 1.5em; font-size: 1.5rem; }
nav h2 { margin: 0 0 .75em; font-size: 1.125rem; }
ol { margin: 0; padding: 0; list-style: none; }
a { color: #6b4a1c; text-decoration: none; }
a:hover { text-decoration: underline; text-underline-offset: .3em; }
section { padding-top: 6rem; }
p { margin: 0 0 .45em; text-align: justify; text-indent: 2em; text-indent: 2em each-line; white-space: pre-line; overflow-wrap: anywhere; }
figure { margin: 2.5rem 0; text-align: center; }
img { max-width: 100%; max-height: 90vh; }
.back { display: block; margin-top: 2.5rem; font-size: .875rem; text-align: center; }
@media print {
  body { background: none; }
  nav, .back { display: none; }
  section { break-before: page; padding-top: 0; }
  figure { break-inside: avoid; }
}
`);
