import type { Asset, Book, Character, Choice, Draft, StoryNode } from "../../contract/library";
import { pictureTypes } from "../../contract/media-path";
import { calendarDay, latestFirst } from "../../kit/dates";
import { type Option, tick } from "../../kit/form-fields";
import { icon } from "../../kit/icons";
import { html, type Markup, nothing, trusted } from "../../kit/markup";
import { pictureAddress } from "../../kit/picture-address";
import { rowKey } from "../../kit/row-keys";
import { titleOf } from "../../kit/world-titles";
import { avatar, bookArt, mediaUrl } from "../../kit/world-ui";
import { isBundledImage, isBundledVideo } from "../../story/author-model";
import { isCharacterCard } from "../../story/book-kind";
import { validAssetURL } from "../../story/package-world";
import { latestBooks } from "../../story/world-engine";
import { bindingLabels, bindings, nodeOf, usesOf } from "./book-edits";
import type { DraftEditor, EditorTab } from "./draft-editor";
import { act, control, draftField, draftSelect, section, select } from "./draft-fields";
import { siteAutomation, siteBasic, siteInteraction, siteWorld } from "./site-config-form";
import { structure } from "./world-rules";

const images = pictureTypes.join();
const media = `${images},audio/mpeg,audio/wav,audio/ogg,audio/mp4,.m4a,video/mp4,video/webm`;

export const nodeTitle = ({ title }: StoryNode): string => title || "未命名节点";
export const personName = ({ name }: Character): string => name || "新角色";
const summaryOf = ({ nodes, characters }: Book): string => `${nodes.length} 个节点 · ${characters.length} 位角色`;

/** A card that is made elsewhere; older ones carry the mark of the web studio. */
export const isOrdinary = (book?: Book & { char_card?: unknown }): book is Book =>
  !!book && !isCharacterCard(book) && !book.char_card;

const filePicker = (purpose: string, label: string, accept = images, isMany = false): Markup =>
  html`<label class="wr-btn small">${label}<input type="file" class="ui-hidden" data-file="${purpose}" accept="${accept}" ${isMany && trusted("multiple")}></label>`;

export function draftList(drafts: Draft[], books: Book[]): Markup {
  const listed = drafts.filter(({ book }) => isOrdinary(book)).sort(latestFirst);
  const shelf = latestBooks(books.filter(isOrdinary));
  const begin = (name: string, glyph: string, title: string, text: string) => html`
    <button type="button" class="st-choice" data-act="${name}"><h3>${title}</h3>${icon(glyph, 20)}<span>${text}</span></button>`;
  return html`
    <header class="ui-head la-page-head">
      <div><h1>创作工坊</h1><p>普通作品发布到汐屿轮回，也可以导出世界书分享。</p></div>
      <div class="ui-actions">${act("import", "导入世界书", "", "small")}${act("site-import", "导入网站配置")}</div>
    </header>
    <div class="st-choices">
      ${begin("new", "create", "简易创作", "从故事设定、开场白和建议行动开始。")}
      ${begin("new-advanced", "layers", "高级创作", "编排世界书、工作流、知识库与剧情分支。")}
    </div>
    <div class="la-cards"></div>
    <div class="ui-section"><h2>我的草稿</h2>${listed.length > 0 && html`<span>${listed.length} 部草稿</span>`}</div>
    ${
      listed.length > 0
        ? html`<div class="st-works">${listed.map(draftRow)}</div>`
        : html`<div class="la-blank"><h3>写下你的第一个开场</h3><p>草稿自动保存在本机，随时可以回来续写。</p>${act("new", "创建空白草稿", "", "")}</div>`
    }
    <div class="st-choices">${begin("template", "book-open", "渡口的旧车票", "从原创模板开始")}</div>
    ${
      shelf.length > 0 &&
      html`<div class="ui-section"><h2>书架作品</h2><span>${shelf.length}</span></div><div class="st-works">${shelf.map(shelfTile)}</div>`
    }`;
}

function draftRow({ id, book, updatedAt }: Draft): Markup {
  const date = new Date(updatedAt);
  const day = Number.isNaN(date.getTime()) ? "" : ` · ${calendarDay(date)}`;
  return html`
    <article class="l-studio-work" data-status="draft" data-key="${id}">
      <button type="button" class="cover" data-act="edit" data-id="${id}" tabindex="-1" aria-hidden="true">${bookArt(book, true)}</button>
      <h3><button type="button" data-act="edit" data-id="${id}" translate="no">${titleOf(book)}</button></h3>
      <p class="st-summary" translate="no">${book.summary}</p>
      <p>${summaryOf(book)}${day}</p>
      <footer><span></span>${act("edit", "继续创作", id)}</footer>
    </article>`;
}

const shelfTile = (book: Book): Markup => html`
  <article class="l-studio-work" data-key="${book.id}">
    <button type="button" class="cover" data-act="edit-shelf" data-id="${book.id}" tabindex="-1" aria-hidden="true">${bookArt(book, true)}</button>
    <h3><button type="button" data-act="edit-shelf" data-id="${book.id}" translate="no">${titleOf(book)}</button></h3>
    <p class="st-summary" translate="no">${book.summary}</p>
    <p><span translate="no">v${book.version}</span> · ${summaryOf(book)}</p>
    <footer><span></span>${act("edit-shelf", "编辑作品", book.id)}${book.allowRemix !== false && act("copy", "另存副本", book.id)}</footer>
  </article>`;

const tabLabels: [tab: EditorTab, label: string][] = [
  ["details", "基础设置"],
  ["site-world", "世界书设置"],
  ["site-other", "其他设置"],
  ["site-workflow", "工作流与知识库"],
  ["structure", "世界与规则"],
  ["scene", "剧情"],
  ["people", "角色"],
  ["media", "素材"],
  ["publish", "发布"],
];

const panels: Record<EditorTab, (editor: DraftEditor, versions: Book[]) => Markup> = {
  details: ({ draft: { book } }) => html`${details(book)}${siteBasic(book)}`,
  "site-world": ({ draft }) => siteWorld(draft.book),
  "site-other": ({ draft }) => siteInteraction(draft.book),
  "site-workflow": ({ draft }) => siteAutomation(draft.book),
  structure: ({ draft }) => structure(draft.book),
  scene,
  people: ({ draft }) => people(draft.book),
  media: ({ draft }) => mediaTab(draft.book),
  publish,
};

export function editor(state: DraftEditor, versions: Book[]): Markup {
  const { draft, tab } = state;
  const isAdvanced = draft.mode === "advanced";
  const shownTabs = tabLabels.filter(([key]) => isAdvanced || (key !== "site-workflow" && key !== "structure"));
  const mode = (name: "simple" | "advanced", label: string) =>
    html`<button type="button" data-act="${name}" aria-pressed="${draft.mode === name}">${label}</button>`;
  return html`
    <header class="st-head" data-key="head">
      ${act("back", "‹  我的草稿")}
      <h1><span data-title translate="no">${titleOf(draft.book)}</span><small>互动作品草稿</small></h1>
      <div class="la-mode" role="group" aria-label="编辑模式">${mode("simple", "简易")}${mode("advanced", "高级")}</div>
      <div class="ui-actions">${act("site-ai", "AI 帮填")}${act("preview", "节点调试", "", "small")}${act("site-play", "草稿试玩", "", tab === "publish" ? "small" : "small primary")}</div>
    </header>
    <div class="st-bar" data-key="${draft.id}">
      <nav class="la-tabs" aria-label="草稿章节">${shownTabs.map(
        ([key, label]) =>
          html`<button type="button" data-act="tab" data-id="${key}" ${key === tab && trusted('aria-current="page"')}>${label}</button>`,
      )}</nav>
      <span class="st-state" role="status" aria-live="off">草稿已保存</span>
    </div>
    <div class="st-fields la-panel" data-key="${draft.id} ${tab}" data-panel="${tab}">${panels[tab](state, versions)}</div>
    <footer class="st-foot" data-key="foot">
      ${act("undo", "撤销", "", "text", html`data-steps`)}${act("redo", "重做", "", "text", html`data-steps`)}
      ${act("duplicate", "另存草稿副本")}${act("checkpoint", "保留恢复点")}${draft.checkpoint && act("restore", "恢复草稿")}
    </footer>`;
}

const LINE = { most: 250 };

function details(book: Book): Markup {
  const nodes = book.nodes.map((node): Option => [node.id, nodeTitle(node), !!node.title]);
  return html`
    ${section("作品资料")}
    <div class="st-field" data-key="cover">
      <div class="st-label"><b>封面</b></div>
      <div class="st-cover"><div>${bookArt(book)}</div><div class="ui-actions">${filePicker("book.cover", "选择封面")}${book.cover && act("clear-cover", "移除封面")}</div></div>
    </div>
    ${draftField("book.title", "作品名称", book.title, LINE)}
    ${draftField("book.author", "作者", book.author, LINE)}
    ${draftField("book.playerIdentity", "玩家身份", book.playerIdentity, { ...LINE, hint: "例如：代班邮差" })}
    ${draftField("book.summary", "作品简介", book.summary, { kind: "book" })}
    ${draftField("book.tags", "标签", book.tags?.join("，"), { hint: "多个标签用逗号分隔" })}
    ${draftField("book.language", "作品语言", book.language, { most: 100, hint: "简体中文" })}
    ${draftSelect("book.opening", "开场节点", book.opening, nodes)}`;
}

function people({ characters }: Book): Markup {
  return html`
    ${section("角色名册", "在剧情节点中勾选相遇的角色，读者即可从该存档发出邀请。", act("add-person", "＋ 添加角色", "", "small"))}
    ${characters.length === 0 && html`<p class="la-note">还没有角色。</p>`}
    ${characters.map(person)}`;
}

function person(one: Character): Markup {
  const { id, name, aliases } = one;
  const path = (field: string) => `person.${id}.${field}`;
  return html`
    <section class="la-card" data-key="${id}">
      <div class="la-section"><h3 data-name="person.${id}" translate="no">${personName(one)}</h3>
        <div class="ui-actions">${act("ai-person", "辅助写作", id)}${act("del-person", "移除角色", id)}</div></div>
      <div class="st-field">
        <div class="st-label">${avatar(one)}</div>
        <div class="ui-actions">${filePicker(`person.${id}.avatar`, "选择头像")}${one.avatar && act("clear-avatar", "移除头像", id)}</div>
      </div>
      ${draftField(path("name"), "角色姓名", name, LINE)}
      ${draftField(path("aliases"), "别名", aliases?.join("，"), { hint: "多个别名用逗号分隔" })}
      ${draftField(path("identity"), "角色身份", one.identity)}
      ${draftField(path("description"), "角色设定", one.description, { kind: "hand" })}
      ${draftField(path("hidden"), "隐藏信息", one.hidden, { kind: "hand", rows: 2 })}
      ${draftField(path("shared"), "相遇后的共同记忆", one.shared, { kind: "book", rows: 2 })}
    </section>`;
}

/** Plays or shows a medium that the page may show. */
export function mediaHTML(asset?: Asset): Markup {
  if (!asset) return nothing;
  const { type, data, name } = asset;
  const address = pictureAddress(mediaUrl(data, "image|video|audio"));
  if (type.startsWith("image/") && (isBundledImage(data) || validAssetURL(data, type)))
    return html`<img src="${address}" alt="${name}">`;
  if (type.startsWith("video/") && (isBundledVideo(data) || validAssetURL(data, type)))
    return html`<video src="${address}" controls playsinline preload="metadata"></video>`;
  if (type.startsWith("audio/") && validAssetURL(data, type))
    return html`<audio src="${address}" controls preload="none"></audio>`;
  return nothing;
}

function mediaTab(book: Book): Markup {
  const assets = book.assets ?? [];
  const kinds = { sceneArt: "image/", sceneArtMobile: "image/", motionCover: "video/" };
  const choices = (kind: string): Option[] => [
    ["", "使用默认"],
    ...assets.filter(({ type }) => type.startsWith(kind)).map(({ id, name }): Option => [id, name, true]),
  ];
  return html`
    ${section("素材库", "图片、音频和视频会随世界书一起导出。", filePicker("asset", "＋ 导入素材", media, true))}
    ${assets.length === 0 && html`<p class="la-note">还没有素材。每个文件最多 8 MiB。</p>`}
    ${assets.length > 0 && bindings.map(name => draftSelect(`book.${name}`, bindingLabels[name], book[name], choices(kinds[name])))}
    <div class="la-media">${assets.map(
      asset => html`
        <figure data-key="${asset.id}">
          <div>${mediaHTML(asset)}</div>
          <label><span class="ui-hidden">素材名称</span>${control(`asset.${asset.id}.name`, asset.name)}</label>
          <figcaption><span translate="no">${asset.type}</span> · <span>引用：</span><span translate="no">${usesOf(book, asset)}</span></figcaption>
          ${act("del-asset", "移除", asset.id)}
        </figure>`,
    )}</div>`;
}

function scene({ draft, nodeId }: DraftEditor): Markup {
  const { book, mode } = draft;
  const node = nodeOf(book, nodeId);
  if (!node) return html`<div class="la-blank">${act("add-node", "添加开场节点", "", "primary")}</div>`;
  const isAdvanced = mode === "advanced";
  const marks = (one: StoryNode) =>
    [one.id === book.opening && "开场", one.ending === true && "结局"].filter(Boolean).join(" · ");
  const path = (field: string) => `node.${node.id}.${field}`;
  const checks = (group: "encounters" | "media", rows: { id: string; name: string }[], unnamed: string) =>
    rows.map(
      ({ id, name }) =>
        html`<label><input type="checkbox" data-check="${group}" value="${id}" ${node[group]?.includes(id) && trusted("checked")}><span translate="no">${name || unnamed}</span></label>`,
    );
  return html`
    <div class="la-scene" data-node="${node.id}">
      <aside>
        ${section(isAdvanced ? "剧情节点" : "故事正文", "", act("add-node", "＋ 添加节点"))}
        <nav class="la-nodes" aria-label="剧情节点">${book.nodes.map(
          one => html`
            <button type="button" data-key="${one.id}" data-act="select-node" data-id="${one.id}" aria-current="${one === node}">
              <span data-name="node.${one.id}" translate="no">${nodeTitle(one)}</span>${marks(one) && html`<small>${marks(one)}</small>`}
            </button>`,
        )}</nav>
      </aside>
      <div data-key="${node.id}">
        ${draftField(path("title"), "节点标题", node.title, LINE)}
        ${draftField(path("text"), "正文", node.text, { kind: "book", rows: 8 })}
        <div class="st-field" data-key="ending">${tick({ "data-path": path("ending") }, "结局节点", node.ending === true)}</div>
        ${
          isAdvanced &&
          draftSelect(path("narration"), "节点叙事方式", typeof node.narration === "string" ? node.narration : "", [
            ["", "继承作品设置"],
            ["choice", "手写分支"],
            ["mixed", "手写与自由行动"],
            ["free", "自由叙事"],
          ])
        }
        ${book.characters.length > 0 && html`<div class="st-field" data-key="encounters"><div class="st-label"><b>在此相遇</b></div><div class="st-pick">${checks("encounters", book.characters, "未命名角色")}</div></div>`}
        ${!!book.assets?.length && html`<div class="st-field" data-key="media"><div class="st-label"><b>节点素材</b></div><div class="st-pick">${checks("media", book.assets, "未命名素材")}</div></div>`}
        ${(node.choices.length > 0 || node.ending !== true) && choices(book, node, isAdvanced)}
        <div class="st-end ui-actions">
          ${act("ai", "辅助写作", node.id)}${act("preview-here", "从此处试玩", node.id, "small")}
          ${node.ending !== true && node.choices.length === 0 && act("add-path", "创建相连的下一节点", node.id)}
          ${book.nodes.length > 1 && act("del-node", "移除节点", node.id)}
        </div>
      </div>
    </div>`;
}

function choices(book: Book, node: StoryNode, isAdvanced: boolean): Markup {
  const targets: Option[] = [
    ["", "选择目标"],
    ...book.nodes.map((one): Option => [one.id, nodeTitle(one), !!one.title]),
  ];
  const row = (choice: Choice, index: number) => {
    const path = (field: string) => `choice.${node.id}.${index}.${field}`;
    return html`
      <div class="la-choice" data-key="${rowKey(choice)}">
        <label class="ui-field"><span>选项文字</span><input class="st-sheet" data-path="${path("label")}" maxlength="500" value="${choice.label}" translate="no"></label>
        <label class="ui-field"><span>前往节点</span>${select(path("to"), choice.to, targets)}</label>
        <div class="ui-actions">
          ${isAdvanced && act("flags", hasRules(choice) ? "编辑条件与效果" : "设置条件与效果", index)}${act("del-choice", "移除选项", index)}
        </div>
      </div>`;
  };
  return html`
    <div class="st-field" data-key="choices">
      <div class="st-label"><b>读者选项</b>${act("add-choice", "＋ 添加选项", node.id)}</div>
      <div class="la-choices">${node.choices.map(row)}</div>
    </div>`;
}

function hasRules({ requires, effects }: Choice): boolean {
  const holds = (value: unknown): boolean =>
    Array.isArray(value)
      ? value.length > 0
      : typeof value === "object" && value !== null && Object.keys(value).length > 0;
  return holds(requires) || holds((effects as { set?: unknown } | null | undefined)?.set);
}

function publish({ draft: { book }, report }: DraftEditor, versions: Book[]): Markup {
  const { source } = book;
  return html`
    ${section("版本与发布", "通过本地校验后发布到汐屿轮回书架，或导出文件分享。发布只影响本机。")}
    <div class="la-release">
      ${bookArt(book)}
      <div><h3 translate="no">${titleOf(book)}</h3><p class="l-muted">${summaryOf(book)} · ${book.assets?.length ?? 0} 个素材</p></div>
    </div>
    ${draftField("book.version", "当前版本号", book.version, { most: 60 })}
    ${draftField("book.releaseNotes", "更新说明", book.releaseNotes, { kind: "book", rows: 2 })}
    <div class="st-field" data-key="remix">${tick({ "data-path": "book.allowRemix" }, "允许读者改编作品", book.allowRemix !== false)}</div>
    ${draftField("book.licenseNotes", "创作许可说明", book.licenseNotes, { kind: "book", rows: 2 })}
    ${source && html`<p class="la-note"><span>来源作品</span>：<span translate="no">${[source.title, source.author, `v${source.version}`].filter(Boolean).join(" · ")}</span></p>`}
    <div class="ui-actions la-publish">
      ${act("validate", "检查作品", "", "")}${act("export", "导出 .ltworld")}${act("site-export", "导出网站配置")}${act("publish", "发布至本地书架", "", "primary")}
    </div>
    ${report && reportMarkup(report)}
    ${section("已发布版本")}
    ${versions.length === 0 && html`<p class="la-note">当前草稿尚未发布。</p>`}
    ${versions.map(
      ({ version, title }) => html`
        <div class="ui-line" data-key="v${version}">
          <div><b translate="no">v${version}</b><small translate="no">${title}</small></div>
          <div class="ui-actions">${act("inspect-version", "版本详情", version)}${act("export-version", "导出此版", version)}</div>
        </div>`,
    )}`;
}

const reportMarkup = ({ errors, warnings }: { errors: string[]; warnings: string[] }): Markup => html`
  <div class="la-report" role="status">
    <h3>${errors.length ? "需要修正" : "作品校验通过"}</h3>
    ${errors.map((error, index) => html`<p class="ui-error"><span translate="no">${error}</span> ${act("locate", "前往修改", index)}</p>`)}
    ${warnings.length > 0 && html`<ul>${warnings.map(warning => html`<li translate="no">${warning}</li>`)}</ul>`}
  </div>`;
