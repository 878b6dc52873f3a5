import type { TextFile } from "../../contract/bridge";
import type { Book } from "../../contract/library";
import { failureText } from "../../kit/failures";
import { element, html, type Markup } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { classify, commitBook, findVersion } from "../../library/publishing";
import { portableWorld } from "../../story/author-model";
import { type ConflictClass, packWorld, uid, unpackWorld } from "../../story/package-world";
import { fileName, startOf } from "../../story/plain-text";
import { ask, cancel } from "./author-dialogs";

const extensions = ["ltworld"];

/**
 * Brings a world-book file onto the shelf, after a look at what it holds. Gives the shelf's book, or null when
 * nothing came in; the user has then been told why.
 */
export async function importWorld(ctx: PageContext, source?: TextFile): Promise<Book | null> {
  try {
    const file = source ?? (await ctx.api.openText({ extensions }));
    return file && (await importFile(ctx, file));
  } catch (error) {
    ctx.toast(`导入失败：${failureText(error)}`, "error");
    return null;
  }
}

async function importFile(ctx: PageContext, file: TextFile): Promise<Book | null> {
  const { db, toast } = ctx;
  const world = await showWork("正在读取世界书…", () => unpackWorld(file.text));
  const conflict = await classify(db.books, world);
  if (conflict === "identical") {
    toast("书架已收录相同版本，已打开作品。");
    return findVersion(db.books, world) ?? null;
  }
  const label = conflict === "collision" ? "另存为独立作品" : "确认导入";
  if ((await ask("导入世界书", importPreview(world, conflict), [cancel, ["import", label, true]])) !== "import")
    return null;
  if (conflict === "collision") world.id = uid("world");
  if (!(await showWork("正在存入书架…", () => commitBook(ctx, world)))) {
    toast("书架已收录相同版本。");
    return null;
  }
  toast(`已导入《${world.title}》。`);
  return world;
}

const conflictNotes: Record<Exclude<ConflictClass, "identical">, string> = {
  collision: "书架已有同标识、同版本但内容不同的作品。可保存为独立作品，保留原版本。",
  version: "此版本将与书架中的其他版本并存。",
  new: "将这部作品添加至本地书架。",
};

function importPreview(world: Book, conflict: keyof typeof conflictNotes): Markup {
  const { title, summary, author, version, nodes, characters, assets = [], releaseNotes, licenseNotes } = world;
  return html`
    <div class="la-preview">
      <h3 translate="no">${title}</h3>
      <p translate="no">${summary}</p>
      <dl>
        <dt class="la-fixed">作者</dt><dd translate="no">${author || "未署名"}</dd>
        <dt>版本</dt><dd translate="no">${version}</dd>
        <dt>内容</dt><dd>${nodes.length} 个节点 · ${characters.length} 位角色 · ${assets.length} 个素材</dd>
      </dl>
      ${[releaseNotes, licenseNotes].map(note => note && html`<p class="la-note" translate="no">${note}</p>`)}
      ${assetList(world)}
      <p class="la-note">${conflictNotes[conflict]}</p>
    </div>`;
}

const assetList = ({ assets = [] }: Book): Markup | false =>
  assets.length > 0 &&
  html`<details><summary>素材清单</summary><ul translate="no">${assets.map(({ name }) => html`<li>${name}</li>`)}</ul></details>`;

/** Writes a book to a file of the user's choice. */
export async function writeWorld(ctx: PageContext, world: Book): Promise<void> {
  const text = await showWork("正在整理世界书…", async () => packWorld(await portableWorld(world)));
  const size = (new Blob([text]).size / 1024).toFixed(1);
  const { title, author, version, releaseNotes, summary, allowRemix } = world;
  const preview = html`
    <div class="la-preview">
      <h3 translate="no">${title}</h3>
      <p class="la-note" translate="no">${author || "未署名"} · v${version} · ${size} KiB</p>
      <p class="la-note" translate="no">${releaseNotes || summary}</p>
      ${assetList(world)}
      <p class="la-note">${allowRemix === false ? "作者未开放改编。" : "作者允许改编。"}</p>
    </div>`;
  if ((await ask("导出世界书", preview, [cancel, ["export", "选择保存位置", true]])) !== "export") return;
  if (await ctx.api.saveText({ name: worldFileName(world), text, extensions })) ctx.toast("已导出世界书。");
}

/** Worlds with many pictures take a while. The notice shows itself only then. */
async function showWork<Result>(label: string, work: () => Promise<Result>): Promise<Result> {
  const notice = element(html`<div class="notice la-work"><span>${label}</span><div class="ui-tide"></div></div>`);
  document.getElementById("notices")?.append(notice);
  // The first steps can hold the page: the notice has to stand there before.
  await new Promise(done => setTimeout(done, 30));
  return work().finally(() => notice.remove());
}

export function worldFileName({ title, version }: Pick<Book, "title" | "version">): string {
  const name = startOf(fileName(title), 80) || "世界书";
  return `${name}-${String(version).replace(/[^\p{L}\p{Nd}.-]/gu, "_")}.ltworld`;
}
