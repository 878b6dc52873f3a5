import { cloneTree } from "../../contract/clone-tree";
import { studioRouteId } from "../../contract/guest";
import type { Book, Save } from "../../contract/library";
import { whileResting } from "../../kit/dialogs";
import { html } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { dialog } from "../../kit/world-ui";
import { studioRequest } from "../../service/replica-studio";
import { publishEdition } from "../../service/replica-studio-publish";
import { studioDraftView } from "../../service/replica-studio-views";
import { nextVersion, portableWorld } from "../../story/author-model";
import { oversized } from "../../story/author-rules";
import { uid, validateWorld } from "../../story/package-world";
import { peopleOf } from "../../story/people";
import { latestBooks, stamp } from "../../story/world-engine";
import { latestTurn } from "../../story/world-scene";
import { ask, cancel } from "./author-dialogs";
import type { DraftEditor, EditorTab } from "./draft-editor";

export const versionsOf = ({ db }: Pick<PageContext, "db">, { id }: Book): Book[] =>
  db.books.filter(book => book.id === id);

/** Checks the book as it would go out, pictures included, and keeps what was found. */
export async function validateDraft(editor: DraftEditor): Promise<Book> {
  const { draft } = editor;
  const { updatedAt } = draft;
  const world = await portableWorld(draft.book);
  // What is found there wouldn't hold for what has been written since.
  if (draft.updatedAt !== updatedAt) return validateDraft(editor);
  const { errors, warnings } = validateWorld(world);
  editor.report = { errors, warnings: [...oversized(world), ...warnings] };
  return world;
}

/** Puts the draft onto the shelf as a new version. False when the author didn't agree, or something has to be mended. */
export async function publishDraft(ctx: PageContext, editor: DraftEditor): Promise<boolean> {
  const { draft } = editor;
  const world = await validateDraft(editor);
  const seen = draft.replicaStudio?.version ?? 1;
  if (editor.report?.errors.length) return false;
  // Asked about it, the author would read of a new version that never comes.
  if (draft.replicaStudio && studioDraftView(ctx, draft).app.status === "published") {
    ctx.toast("这个版本已发布。");
    return false;
  }
  const latest = latestBooks(versionsOf(ctx, draft.book))[0];
  const isBehind = latest && draft.replicaStudio && latestBooks([latest, world])[0] === latest;
  const version = isBehind ? nextVersion(latest.version) : world.version;
  const note = html`<p>《<span translate="no">${world.title}</span>》 v<span translate="no">${version}</span> 将作为新版本保存在书架。</p>`;
  if ((await ask("发布至本地书架", note, [cancel, ["publish", "确认发布", true]])) !== "publish") return false;
  if (draft.replicaStudio) {
    await publishTracked(ctx, editor, seen);
    ctx.toast("已发布至本地书架。");
  } else ctx.toast((await publishEdition(ctx, draft, world)) ? "已发布至本地书架。" : "这个版本已发布。");
  return true;
}

/** The studio counts the versions of its works, so it is the one to publish them, and refuses one that has moved on. */
async function publishTracked(ctx: PageContext, { draft }: DraftEditor, version: number): Promise<void> {
  const request = {
    method: "POST",
    path: `/my/apps/${studioRouteId(draft.id)}/publish`,
    query: {},
    body: { version },
    onEvent() {},
    signal: new AbortController().signal,
  };
  await studioRequest(ctx, request, {});
}

/** Words of a complaint, and the tab where it can be put right. */
const places: [words: RegExp, tab: EditorTab][] = [
  [/创作配置 (?:workflow|knowledge_base)/, "site-workflow"],
  [/创作配置 world_book|创作文本|创作数值|网站创作|模型生成|记忆轮数/, "site-world"],
  [/创作配置|建议/, "site-other"],
  [/条目|状态|身份字段|身份表单|叙事设置|多开场|开场模式|候选开场|正文主题|说明或语言/, "structure"],
  [/素材|场景图|媒体/, "media"],
  [/角色|人物|共同经历/, "people"],
  [/版本号|改编授权|来源作品/, "publish"],
];

/** Where an author mends what a check has found. */
export function locateError(editor: DraftEditor, index: number): void {
  const { draft, report } = editor;
  const error = report?.errors[index] ?? "";
  const node = draft.book.nodes.find(({ title }) => error.includes(`「${title}」`));
  editor.tab = node ? "scene" : (places.find(([words]) => words.test(error))?.[1] ?? "details");
  if (node) editor.nodeId = node.id;
  if (editor.tab === "structure" || editor.tab === "site-workflow") draft.mode = "advanced";
}

export function showVersion(ctx: PageContext, book: Book): void {
  const { db } = ctx;
  const latest = latestBooks(versionsOf(ctx, book))[0] ?? book;
  const saves = db.saves.filter(
    ({ bookId, version, replicaDeleted }) =>
      bookId === book.id && String(version) === String(book.version) && !replicaDeleted,
  );
  const { source } = book;
  const box = dialog(
    "版本详情",
    html`
      <h3 translate="no">${book.title} · v${book.version}</h3>
      <p class="la-note">${book.releaseNotes ? html`<span translate="no">${book.releaseNotes}</span>` : "未填写更新说明。"}</p>
      ${source && html`<p class="la-note"><span>来源作品</span>：<span translate="no">${source.title} · v${source.version}</span></p>`}
      <h3>对应存档</h3>
      ${saves.length === 0 && html`<p class="la-note">此版本暂无存档。</p>`}
      ${saves.map(
        ({ id, name }) => html`
          <div class="ui-line"><div><b translate="no">${name}</b></div>${
            latest !== book &&
            html`<div class="ui-actions"><button type="button" class="wr-btn text" data-move="${id}">迁移副本到 v${latest.version}</button></div>`
          }</div>`,
      )}`,
  );
  box.addEventListener("click", event => {
    const button = (event.target as Element).closest<HTMLButtonElement>("[data-move]");
    const save = saves.find(({ id }) => id === button?.dataset.move);
    if (!button || !save) return;
    whileResting(button, async () => {
      if (await offerMove(ctx, save, latest)) button.remove();
    }).catch(error => ctx.toast(error, "error"));
  });
}

async function offerMove(ctx: PageContext, save: Save, book: Book): Promise<boolean> {
  // Nobody is asked about one that can't be moved.
  movedSave(save, book);
  const note = html`<p>保留原存档及已读正文。副本将从相同节点按新版剧情继续。</p>`;
  if ((await ask("迁移存档副本", note, [cancel, ["move", "创建副本", true]])) !== "move") return false;
  // It may have gone on in another window meanwhile.
  await ctx.writes.insert(ctx.db.saves, movedSave(save, book));
  ctx.toast("已创建新版存档副本。");
  return true;
}

/** A copy of a playthrough that goes on in another version of its book. */
export function movedSave(save: Save, book: Book): Save {
  // Its copy would be as deleted as it is.
  if (save.replicaDeleted) throw new Error("存档已移除。");
  const nodes = new Set(book.nodes.map(({ id }) => id));
  // Whom the reader has registered comes along.
  const people = new Set(peopleOf({ ...save, book }).map(({ id }) => id));
  if (!save.turns.every(({ nodeId, encounters }) => nodes.has(nodeId) && encounters.every(id => people.has(id))))
    throw new Error("新版本缺少已访问节点或角色，无法迁移这个存档。");
  const now = stamp();
  return {
    ...cloneTree(save),
    id: uid("save"),
    version: book.version,
    book: withFormerNames(book, save.book),
    name: `${save.name} · v${book.version}`,
    createdAt: now,
    updatedAt: now,
    parent: { saveId: save.id, turnId: latestTurn(save).id, name: save.name },
  };
}

/** What has been played calls people by the names that they had then. */
function withFormerNames(book: Book, before: Book): Book {
  const edition = cloneTree(book);
  const names = new Set(edition.characters.map(({ name }) => name));
  for (const person of edition.characters) {
    const { name } = before.characters.find(({ id }) => id === person.id) ?? person;
    if (!names.has(name) && !person.aliases?.includes(name)) person.aliases = [...(person.aliases ?? []), name];
  }
  return edition;
}
