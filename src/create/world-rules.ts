import { isSameTree } from "../../contract/clone-tree";
import type { Book, Draft, IdentityField, Narration, Panel, WorldEntry } from "../../contract/library";
import { type Fields, isRecord, isRecords, parseJson, recordsOf, textOf } from "../../contract/loose-values";
import { keepEntries } from "../../kit/dialogs";
import { failureText } from "../../kit/failures";
import { choices, lists, type Option, selectField, textField, tick, trimmedEntry } from "../../kit/form-fields";
import { element, html, type Markup } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { dialog, dotted } from "../../kit/world-ui";
import { parseFlagText } from "../../story/author-model";
import { checkRules, oversized } from "../../story/author-rules";
import { isSameJson } from "../../story/media-json";
import { memoryRounds } from "../../story/narrator";
import { publicWorld, uid } from "../../story/package-world";
import { changeIdentity } from "../../story/site-config-draft";
import { ask, cancel } from "./author-dialogs";
import { inStep } from "./book-edits";
import { act, section } from "./draft-fields";

const visibilities: Option[] = [
  ["public", "玩家与叙事者"],
  ["narrator", "仅叙事者"],
  ["private", "仅作者"],
];
const sceneModes: Option[] = [
  ["choice", "手写分支"],
  ["mixed", "手写与自由行动"],
  ["free", "自由叙事"],
];
const openingModes: Option[] = [
  ["fixed", "固定开场"],
  ["select", "玩家选择"],
  ["random", "随机开场"],
];
const themes: Option[] = [
  ["inherit", "默认主题"],
  ["paper", "纸本"],
  ["night", "夜读"],
];
const nameIn = (options: Option[], value: unknown, usual: string): Markup =>
  fixed(String(options.find(([key]) => key === value)?.[1] ?? usual));

/** In a row, our own words are translated, and those of the author aren't. */
const fixed = (label: string): Markup => html`<span class="la-fixed">${label}</span>`;
const written = (text = ""): Markup | false => !!text && html`<span translate="no">${text}</span>`;

/** The tab of openings, identity, lore and panels. Rows carry the id of what they show. */
export function structure(book: Book): Markup {
  const { openings = [], identityFields = [], worldEntries = [], panels = [], narration = {}, theme } = book;
  const row = (title: unknown, text: unknown, tools: Markup, key = "") => html`
    <div class="ui-line" data-key="${key}" data-entry="${key}" role="group" aria-labelledby="rule-${key}">
      <div><b id="rule-${key}">${title}</b><small>${text}</small></div>
      <div class="ui-actions">${tools}</div>
    </div>`;
  const tools = (kind: string, id: unknown, help: Markup | false = false) =>
    html`${act(`rules-${kind}`, "编辑", id)}${help}${act(`rules-remove-${kind}`, "移除", id)}`;
  const entry = ({ id, name, visibility, keywords = [] }: WorldEntry) =>
    row(
      written(name),
      dotted(nameIn(visibilities, visibility, "玩家与叙事者"), written(keywords.join("、"))),
      tools("entry", id, act("ai-entry", "辅助写作", id)),
      id,
    );
  const labels = openings.map(({ label }) => label).join(" / ");
  const voice = dotted(written(narration.style), written(narration.perspective), nameIn(themes, theme, "默认主题"));
  return html`
    ${section("开场与身份", "", act("rules-identity", "添加身份字段"))}
    ${row(nameIn(openingModes, book.openingMode, "固定开场"), written(labels) || fixed("使用作品资料中的开场节点"), act("rules-openings", "配置开场"), "openings")}
    ${identityFields.map(({ id, label, options }) => row(written(label), written(options?.join(" / ")) || fixed("自由填写"), tools("identity", id), id))}
    ${section("世界条目", "", html`${act("rules-entry", "添加条目")}${act("rules-batch", "批量导入")}`)}
    ${
      worldEntries.length > 0
        ? html`<input type="search" data-search aria-label="搜索条目" placeholder="查找名称、别名或正文">${worldEntries.map(entry)}`
        : html`<p class="la-note">可记录地点、组织、背景与叙事线索。</p>`
    }
    ${section("状态面板", "", act("rules-panel", "添加面板"))}
    ${panels.length === 0 && html`<p class="la-note">将物品、任务或关系值绑定到读者可见的状态面板。</p>`}
    ${panels.map(({ title, items }, index) => row(written(title), written(items.map(({ label }) => label).join("、")), tools("panel", index), `panel-${index}`))}
    ${section("叙事与阅读")}
    ${row(nameIn(sceneModes, narration.mode, "手写与自由行动"), voice, act("rules-narration", "配置叙事"), "narration")}
    ${section("制作工具", "", html`${act("rules-compare", "比较发行版本")}${act("rules-legacy", "转换旧作资料")}`)}`;
}

/** What the search for an entry looks at. */
export const entryWords = ({ name, text, aliases = [] }: WorldEntry): string =>
  [name, text, ...aliases].join(" ").toLowerCase();

/** Lays changes over a book, if its rules hold afterwards. */
export function applyRules(book: Book, patch: Partial<Book>): void {
  const changed = { ...book, ...patch };
  const problems = checkRules(changed);
  if (problems.length > 0) throw new Error([...problems, ...oversized(changed)].join("\n"));
  const { identityFields, ...others } = patch;
  inStep(book, () => Object.assign(book, others));
  if (identityFields) changeIdentity(book, identityFields);
}

const line = (name: string, label: string, value?: unknown): Markup => textField(name, label, { value, max: Infinity });
const area = (name: string, label: string, value?: unknown, rows = 3): Markup =>
  textField(name, label, { value, rows, max: Infinity });
const choose = (name: string, label: string, options: Option[], value: unknown): Markup =>
  selectField(name, label, choices(options, value));

const replaced = <Item>(list: Item[], at: number, item: Item): Item[] =>
  at < 0 ? [...list, item] : list.map((one, index) => (index === at ? item : one));

/**
 * Runs one tool of the tab. `id` names the row that it concerns; without one, something is added. The draft's book may be
 * replaced under an open dialog.
 */
export async function rulesAction(
  key: string,
  id: string,
  ctx: PageContext,
  draft: Draft,
  done: () => void,
): Promise<void> {
  const { book } = draft;
  const open = (title: string, body: (book: Book) => Markup, edit: (form: FormData, book: Book) => Partial<Book>) => {
    const untouched = () => new FormData(element<HTMLFormElement>(html`<form>${body(draft.book)}</form>`));
    const shown = untouched();
    const box = dialog(
      title,
      html`<div class="la-form">${body(book)}</div>`,
      form => {
        applyRules(draft.book, edit(laidOver(untouched(), form, shown), draft.book));
        done();
      },
      "应用设置",
    );
    keepEntries(ctx, box, `${book.id} ${id}`);
  };
  switch (key) {
    case "rules-openings":
      return open("开场配置", openingsForm, readOpenings);
    case "rules-identity": {
      // One that has gone meanwhile comes back as it was.
      const fieldIn = (now: Book) => [now, book].flatMap(one => one.identityFields ?? []).find(one => one.id === id);
      return open(
        "身份字段",
        now => identityForm(fieldIn(now)),
        (form, now) => readIdentity(form, now, id),
      );
    }
    case "rules-entry":
      return open(
        "世界条目",
        now => entryForm(now, id),
        (form, now) => readEntry(form, now, id),
      );
    case "rules-panel":
      return open(
        "状态面板",
        now => panelForm(now.panels?.[Number(id || -1)]),
        (form, now) => ({ panels: replaced(now.panels ?? [], id ? Number(id) : -1, readPanel(form)) }),
      );
    case "rules-narration":
      return open("叙事设置", narrationForm, readNarration);
    case "rules-batch":
      return open(
        "批量导入条目",
        () => area("json", "条目 JSON 数组", EXAMPLE, 8),
        (form, now) => ({ worldEntries: [...(now.worldEntries ?? []), ...readBatch(trimmedEntry(form, "json"))] }),
      );
    case "rules-legacy":
      return convertLegacy(ctx, draft, done);
    case "rules-compare":
      return compareVersions(ctx, book);
    case "rules-remove-entry":
    case "rules-remove-identity":
    case "rules-remove-panel": {
      const answer = await ask("移除配置", html`<p>确认从草稿中移除这一项？</p>`, [cancel, ["remove", "移除", true]]);
      if (answer !== "remove") return;
      removeRule(draft.book, key, id);
      done();
    }
  }
}

/** The newest entries with what an author has changed in those that they were shown. Another window may have saved since. */
function laidOver(newest: FormData, written: FormData, shown: FormData): FormData {
  for (const name of new Set([...written.keys(), ...shown.keys()])) {
    const entries = written.getAll(name);
    if (isSameTree(entries, shown.getAll(name))) continue;
    newest.delete(name);
    for (const entry of entries) newest.append(name, entry);
  }
  return newest;
}

export function removeRule(book: Book, key: string, id: string): void {
  if (key === "rules-remove-panel") book.panels = book.panels?.filter((_, index) => String(index) !== id);
  if (key === "rules-remove-identity")
    changeIdentity(
      book,
      (book.identityFields ?? []).filter(one => one.id !== id),
    );
  if (key !== "rules-remove-entry") return;
  book.worldEntries = book.worldEntries?.filter(one => one.id !== id);
  for (const entry of book.worldEntries ?? []) if (entry.refs) entry.refs = entry.refs.filter(one => one !== id);
}

const openingsForm = ({ nodes, openings = [], openingMode = "fixed" }: Book): Markup => html`
  ${choose("mode", "开场方式", openingModes, openingMode)}
  ${nodes.map(({ id, title }) => {
    const opening = openings.find(({ nodeId }) => nodeId === id);
    return html`<fieldset><legend translate="no">${title}</legend>${tick(`use.${id}`, "使用此开场", !!opening)}${line(`label.${id}`, "选项名称", opening?.label ?? title)}</fieldset>`;
  })}`;

const readOpenings = (form: FormData, { nodes }: Book): Partial<Book> => ({
  openingMode: trimmedEntry(form, "mode") as Book["openingMode"],
  openings: nodes
    .filter(({ id }) => form.has(`use.${id}`))
    .map(({ id }) => ({ nodeId: id, label: trimmedEntry(form, `label.${id}`) })),
});

const identityForm = (field?: IdentityField): Markup => html`
  ${line("label", "字段名称", field?.label)}
  ${area("options", "可选值（留空可自由填写）", field?.options?.join("\n"))}
  ${tick("required", "开局必填", field?.required)}`;

/** What ties the field to the opening form stays with it. */
function readIdentity(form: FormData, { identityFields = [] }: Book, id: string): Partial<Book> {
  const at = identityFields.findIndex(one => one.id === id);
  const field = {
    ...(identityFields[at] ?? { id: uid("identity") }),
    label: trimmedEntry(form, "label"),
    options: lists(form.get("options"), identityFields[at]?.options, "\n"),
    required: form.has("required"),
  };
  return { identityFields: replaced(identityFields, at, field) };
}

function entryForm({ worldEntries = [] }: Book, id: string): Markup {
  const entry = worldEntries.find(one => one.id === id);
  const others = worldEntries.filter(one => one.id !== id);
  return html`
    ${line("name", "名称", entry?.name)}
    ${line("aliases", "别名", entry?.aliases?.join("，"))}
    ${area("text", "已知信息", entry?.text, 5)}
    ${area("hidden", "隐藏信息", entry?.hidden, 2)}
    ${line("keywords", "触发关键词（留空表示始终匹配）", entry?.keywords?.join("，"))}
    ${area("requires", "触发条件", JSON.stringify(entry?.requires ?? {}, null, 2), 2)}
    <label class="ui-field"><span>优先级</span><input name="priority" type="number" step="any" value="${entry?.priority ?? 0}"></label>
    ${choose("visibility", "可见范围", visibilities, entry?.visibility ?? "public")}
    ${others.length > 0 && html`<fieldset><legend>关联条目</legend>${others.map(one => tick(`ref.${one.id}`, html`<span translate="no">${one.name}</span>`, entry?.refs?.includes(one.id)))}</fieldset>`}`;
}

function readEntry(form: FormData, { worldEntries = [] }: Book, id: string): Partial<Book> {
  const at = worldEntries.findIndex(one => one.id === id);
  const entry: WorldEntry = {
    ...(worldEntries[at] ?? { id: uid("entry") }),
    name: trimmedEntry(form, "name"),
    aliases: lists(form.get("aliases"), worldEntries[at]?.aliases),
    text: textOf(form.get("text")),
    hidden: textOf(form.get("hidden")),
    keywords: lists(form.get("keywords"), worldEntries[at]?.keywords),
    requires: parseFlagText(trimmedEntry(form, "requires")),
    priority: Number(trimmedEntry(form, "priority")),
    visibility: trimmedEntry(form, "visibility") as WorldEntry["visibility"],
    refs: worldEntries.filter(one => form.has(`ref.${one.id}`)).map(one => one.id),
  };
  return { worldEntries: replaced(worldEntries, at, entry) };
}

const panelForm = (panel?: Panel): Markup => html`
  ${line("title", "面板名称", panel?.title)}
  ${area("items", "每行填写「变量名 = 显示名称」", panel?.items.map(({ key, label }) => `${key} = ${label}`).join("\n"), 5)}`;

function readPanel(form: FormData): Panel {
  const rows = trimmedEntry(form, "items").split("\n");
  const items = rows
    .filter(row => row.trim())
    .map(row => {
      const at = row.indexOf("=");
      const [key, label] = [row.slice(0, Math.max(at, 0)).trim(), row.slice(at + 1).trim()];
      if (!key) throw new Error("每行需要变量名和显示名称。");
      return { key, label };
    });
  return { title: trimmedEntry(form, "title"), items };
}

function narrationForm(book: Book): Markup {
  const { narration = {}, theme, language, instructions, siteConfig } = book;
  const memoryBudget = memoryRounds(book, narration, siteConfig ? 6 : 15);
  return html`
    ${choose("mode", "叙事方式", sceneModes, narration.mode ?? "mixed")}
    ${choose("theme", "正文主题", themes, theme ?? "inherit")}
    ${line("perspective", "叙事视角", narration.perspective)}${line("style", "文风", narration.style)}
    ${area("structure", "回复结构", narration.structure, 2)}
    <label class="ui-field"><span>记忆预算（轮）</span><input name="memoryBudget" type="number" value="${memoryBudget}"></label>
    <label class="ui-field"><span>作品语言</span><input name="language" value="${language}" placeholder="zh-CN" translate="no"></label>
    ${area("instructions", "游玩说明", instructions)}`;
}

const readNarration = (form: FormData, book: Book): Partial<Book> => ({
  // Where there are settings of the studio, theirs counts.
  ...(book.siteConfig && {
    siteConfig: { ...book.siteConfig, memory_limit: Number(trimmedEntry(form, "memoryBudget")) },
  }),
  theme: trimmedEntry(form, "theme") as Book["theme"],
  // Nothing is stored that the author hasn't chosen.
  ...((trimmedEntry(form, "language") || book.language !== undefined) && { language: trimmedEntry(form, "language") }),
  instructions: textOf(form.get("instructions")),
  narration: {
    mode: trimmedEntry(form, "mode") as Narration["mode"],
    perspective: trimmedEntry(form, "perspective"),
    style: textOf(form.get("style")),
    structure: textOf(form.get("structure")),
    memoryBudget: Number(trimmedEntry(form, "memoryBudget")),
  },
});

const EXAMPLE = JSON.stringify(
  [{ name: "北堤", text: "渡船靠岸的地方，退潮时露出三级台阶。", keywords: ["北堤"] }],
  null,
  2,
);

export function readBatch(text: string): WorldEntry[] {
  const rows = parseJson(text, "条目 需要有效的 JSON。");
  if (!isRecords(rows)) throw new Error("请输入条目数组。");
  return rows.map(row => ({ ...row, id: row.id || uid("entry") }) as WorldEntry);
}

interface Converted {
  title: string;
  summary: string;
  entries: WorldEntry[];
}

/** What an older work leaves that still means something. */
export function readLegacy(text: string): Converted {
  const work = parseJson(text, "旧作 需要有效的 JSON。");
  if (!isRecord(work)) throw new Error("请输入旧作对象。");
  const entries = recordsOf(work.entries).flatMap(({ name, text, content }): WorldEntry[] => {
    const words = text ?? content;
    return typeof words === "string"
      ? [{ id: uid("entry"), name: textOf(name) || "旧条目", text: words, keywords: [] }]
      : [];
  });
  for (const { role, content } of recordsOf(work.messages)) {
    if (typeof content !== "string") continue;
    const name = `历史对话 · ${textOf(role) || "未署名"}`;
    entries.push({ id: uid("entry"), name, text: content, keywords: [], visibility: "private" });
  }
  const summary = typeof work.description === "string" ? work.description : "";
  if (entries.length === 0 && !summary) throw new Error("未发现可转换的简介、条目或对话。");
  return { title: textOf(work.title) || "未命名旧作", summary, entries };
}

function convertLegacy(ctx: PageContext, draft: Draft, done: () => void): void {
  const box = dialog(
    "旧作资料转换",
    area("json", "旧作 JSON：支持 title、description、entries 和 messages", "", 7),
    async form => {
      const { title, summary, entries } = readLegacy(trimmedEntry(form, "json"));
      const report = html`
        <p><span>来源：</span><span translate="no">${title}</span></p>
        <p>可加入 ${entries.length} 条资料。历史对话将标注为作者专用。原背包与人物记忆缺少可靠状态，保留为缺失。</p>`;
      if ((await ask("转换报告", report, [cancel, ["add", "加入草稿", true]])) !== "add") return false;
      const { book } = draft;
      applyRules(book, {
        worldEntries: [...(book.worldEntries ?? []), ...entries],
        ...(!book.summary && summary && { summary }),
      });
      return done();
    },
    "应用设置",
  );
  keepEntries(ctx, box, draft.book.id);
}

const partNames: Record<string, string> = {
  title: "名称",
  version: "版本",
  summary: "简介",
  author: "作者",
  nodes: "剧情",
  characters: "人物",
  assets: "素材",
  cover: "封面",
  identityFields: "身份字段",
  worldEntries: "世界条目",
  panels: "状态面板",
  narration: "叙事设置",
  openings: "开场",
  theme: "正文主题",
  allowRemix: "改编授权",
  releaseNotes: "更新说明",
  source: "来源作品",
};

/** What differs between a published version and the draft, a line a part. */
export function differences(version: Book, draft: Book): string[] {
  const [before, after] = [publicWorld(version), publicWorld(draft)] as unknown as [Fields, Fields];
  return [...new Set([...Object.keys(before), ...Object.keys(after)])]
    .filter(key => !isSameJson(before[key], after[key]))
    .map(key => {
      const [old, now] = [before[key], after[key]];
      const name = Object.hasOwn(partNames, key) ? partNames[key] : key;
      return Array.isArray(now) ? `${name} · ${Array.isArray(old) ? old.length : 0} → ${now.length}` : `${name}`;
    });
}

function compareVersions(ctx: PageContext, book: Book): void {
  const versions = ctx.db.books.filter(({ id }) => id === book.id);
  if (versions.length === 0) {
    ctx.toast("暂无可比较的发行版本。");
    return;
  }
  const options = versions.map(({ version }, index): Option => [String(index), `v${version}`]);
  const box = dialog(
    "版本差异",
    html`${choose("version", "比较版本", options, "0")}<ul class="la-differences" role="status"></ul>`,
  );
  const select = box.querySelector("select") as HTMLSelectElement;
  const list = box.querySelector("ul") as HTMLElement;
  const show = () => {
    const version = versions[Number(select.value)];
    try {
      const found = version ? differences(version, book) : [];
      list.innerHTML = String(
        html`${(found.length ? found : ["两个版本的内容相同。"]).map(text => html`<li>${text}</li>`)}`,
      );
    } catch (error) {
      list.textContent = failureText(error);
    }
  };
  select.addEventListener("change", show);
  show();
}
