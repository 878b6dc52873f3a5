import type { Book, Character, Choice, Flags, FlagValue, IdentityValue, Save } from "../../contract/library";
import { type Fields, textOf } from "../../contract/loose-values";
import type { WorkConfig } from "../../contract/site-config";
import { keepEntries } from "../../kit/dialogs";
import { writeInto } from "../../kit/field-steps";
import { choices, entry, type Option, selectField, textField } from "../../kit/form-fields";
import { html, type Markup, nothing } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { openingWidget, openSiteWidget, type WidgetFields, type WidgetState } from "../../kit/site-widget";
import { worldStyle } from "../../kit/world-atmosphere";
import { bookArt, button, dialog, field } from "../../kit/world-ui";
import { isCharacterCard } from "../../story/book-kind";
import { findPerson, narrativeId } from "../../story/people";
import { holdsPassage, startOf } from "../../story/plain-text";
import { siteConfig } from "../../story/site-story";
import { openingOf, permits, startSave } from "../../story/world-engine";
import { fillIdentity, identityInput } from "./identity-form";

/** How one world is read, with the marks that the shelf keeps beside it. */
interface ReadingPreferences {
  /** Pixels. */
  size?: number;
  line?: number;
  hideChoices?: boolean;
  length?: string;
  /** Whether text from the model is shown while it arrives. */
  stream?: "live" | "complete";
  /** Id of a connection; empty means the route of world play. */
  model?: string;
  favorite?: boolean;
  archived?: boolean;
}

export function prefs(ctx: Pick<PageContext, "db">, bookId: string): ReadingPreferences {
  const library = (ctx.db.settings.worldLibrary ??= {});
  if (!Object.hasOwn(library, bookId)) library[bookId] = {};
  return library[bookId] as ReadingPreferences;
}

const lists: [name: string, label: string, options: Option[]][] = [
  [
    "size",
    "正文字号",
    [
      [15, "小"],
      [17, "标准"],
      [20, "大"],
      [24, "特大"],
    ],
  ],
  [
    "line",
    "行距",
    [
      [1.55, "紧凑"],
      [1.9, "标准"],
      [2.3, "宽松"],
    ],
  ],
  [
    "choices",
    "建议行动",
    [
      [1, "展开"],
      [0, "收起"],
    ],
  ],
  [
    "length",
    "模型叙事篇幅",
    [
      ["简短", "简短"],
      ["适中", "适中"],
      ["详尽", "详尽"],
    ],
  ],
  [
    "stream",
    "显示模型文字",
    [
      ["live", "逐段显示"],
      ["complete", "完成后显示"],
    ],
  ],
];

const parameters: [key: string, label: string, least: number, most: number, step: number][] = [
  ["memory", "记忆轮数", 1, 100, 1],
  ["context", "历史字符预算", 1024, 128_000, 1],
  ["temperature", "温度", 0, 2, 0.01],
  ["top_p", "Top P", 0, 1, 0.01],
  ["max_tokens", "最大输出 Tokens", 1, 8192, 1],
  ["presence_penalty", "话题新鲜度", -2, 2, 0.01],
  ["frequency_penalty", "重复惩罚", -2, 2, 0.01],
];

/** The dialog for how this world is read and, where its author set up a model, how this save is continued. */
export function readOptions(ctx: PageContext, save: Save, redraw: () => void): HTMLDialogElement {
  const { book } = save;
  const reading = prefs(ctx, save.bookId);
  const current: Record<string, unknown> = {
    size: reading.size ?? 17,
    line: reading.line ?? 1.9,
    choices: reading.hideChoices ? 0 : 1,
    length: reading.length ?? "适中",
    stream: reading.stream ?? "live",
  };
  const config = siteConfig(book);
  return dialog(
    "游玩偏好",
    html`
      <div class="wr-options">
        ${lists.map(([name, label, options]) => picker(name, label, options, current[name]))}
        ${picker("model", "此作品使用的模型", modelOptions(ctx, book), reading.model ?? "")}
      </div>
      ${config && parameterFields(save, config)}`,
    async form => {
      const text = (name: string) => entry(form, name);
      Object.assign(reading, {
        size: Number(text("size")),
        line: Number(text("line")),
        hideChoices: text("choices") === "0",
        length: text("length"),
        stream: text("stream"),
        model: text("model"),
      });
      if (config) save.playOptions = readParameters(save, text);
      await Promise.all([ctx.save(ctx.db.settings, "worldLibrary"), ctx.save(save, "playOptions")]);
      redraw();
    },
    "保存偏好",
  );
}

const picker = (name: string, label: string, options: Option[], current?: unknown) =>
  selectField(name, label, choices(options, current));

function modelOptions(ctx: PageContext, book: Book): Option[] {
  const allowed = book.allowedModels ?? [];
  const connections = ctx.db.settings.connections.filter(({ model }) => !allowed.length || allowed.includes(model));
  return [["", "使用轮回默认模型"], ...connections.map(({ id, name, model }): Option => [id, name || model, true])];
}

function parameterFields(save: Save, config: WorkConfig): Markup {
  const defaults: Fields = { ...config.completion_params, memory: config.memory_limit };
  return html`
    <details class="wr-parameters">
      <summary>本次会话的模型参数</summary>
      <div class="wr-options">${parameters.map(
        ([key, label, least, most, step]) => html`
          <label class="ui-field"><span>${label}</span>
            <input type="number" name="${key}" min="${least}" max="${most}" step="${step}"
              value="${save.playOptions?.[key]}" placeholder="${textOf(defaults[key]) || "作品默认"}">
          </label>`,
      )}</div>
    </details>`;
}

function readParameters(save: Save, text: (name: string) => string): Record<string, unknown> {
  const options = { ...save.playOptions };
  for (const [key] of parameters) {
    if (text(key)) options[key] = Number(text(key));
    else delete options[key];
  }
  return options;
}

/** How a playthrough begins, as far as it isn't said in the fields of its dialog. */
interface Beginning {
  book: Book;
  /** The author's candidates that lead somewhere. */
  openings: NonNullable<Book["openings"]>;
  /** The player picks one of them, chance draws one, or the book has a single one. */
  mode: "pick" | "draw" | "fixed";
  /** What the author's own form has given. */
  widgetState?: WidgetState;
  widgetValues?: WidgetFields;
  /** The player would rather not say who they are. */
  isSkipped?: boolean;
}

function beginningOf(book: Book): Beginning {
  const openings = (book.openings ?? []).filter(({ nodeId }) => book.nodes.some(({ id }) => id === nodeId));
  const { openingMode } = book;
  const mode =
    openings.length === 0 ? "fixed" : openingMode === "select" ? "pick" : openingMode === "random" ? "draw" : "fixed";
  return { book, openings, mode };
}

/** The dialog that starts a playthrough. `open` receives the id of the new save. */
export function startDialog(ctx: PageContext, book: Book, open: (saveId: string) => unknown): HTMLDialogElement {
  const count = ctx.db.saves.filter(save => save.bookId === book.id && !save.parent).length;
  const beginning = beginningOf(book);
  const identityFields = book.identityFields ?? [];
  const widget = openingWidget(book);
  const box = dialog(
    isCharacterCard(book) ? "进入作品" : "开启新轮回",
    startForm(beginning, `${book.title} · 第 ${count + 1} 周目`, widget !== null),
    async form => {
      const save = newSave(beginning, form);
      await ctx.writes.insert(ctx.db.saves, save);
      open(save.id);
    },
    "进入故事",
  );
  box.style.cssText = worldStyle(book);
  keepEntries(ctx, box, book.id);
  const form = box.querySelector("form") as HTMLFormElement;
  const inputs = identityFields.map((_, index) => form.elements.namedItem(`field-${index}`) as HTMLInputElement);
  const makeOptional = () => {
    for (const input of inputs) input.required = false;
  };

  if (siteConfig(book) && (identityFields.length || widget)) {
    const skip = document.createElement("button");
    skip.type = "button";
    skip.className = "wr-btn text wr-skip";
    skip.textContent = "跳过角色设定";
    skip.addEventListener("click", () => {
      beginning.isSkipped = true;
      makeOptional();
      form.requestSubmit();
    });
    box.querySelector("footer")?.prepend(skip);
  }

  if (widget)
    box.querySelector("[data-act=widget]")?.addEventListener("click", () =>
      openSiteWidget(ctx, {
        ...widget,
        title: `${book.title} · 原作开场`,
        initialState: beginning.widgetState,
        onState(state) {
          beginning.widgetState = state;
        },
        onApply(text, values) {
          beginning.widgetValues = values;
          makeOptional();
          fillIdentity(form, identityFields, inputs, values);
          const draft = form.elements.namedItem("draft") as HTMLTextAreaElement;
          writeInto(draft, startOf(text.trim(), 8000));
          (draft.closest("label") as HTMLElement).hidden = !draft.value;
        },
      }),
    );
  return box;
}

function startForm({ book, openings, mode }: Beginning, name: string, hasWidget: boolean): Markup {
  const config = siteConfig(book);
  const starts = openings.map(({ nodeId, label }): Option => [nodeId, label, true]);
  const opening = {
    pick: () => picker("opening", "选择开场", starts),
    draw: () => html`<p class="l-muted">本作品将从作者设定的开场中随机抽取。</p>`,
    fixed: () =>
      html`<p class="wr-start-opening rt-caption"><span>开场章节</span><b translate="no">${openingOf(book)?.title}</b></p>`,
  }[mode];
  return html`
    <div class="wr-start">
      <div class="wr-start-book" translate="no">
        ${bookArt(book)}
        <div><h3>${book.title}</h3><p>${book.tags?.slice(0, 3).join(" / ")}</p></div>
      </div>
      <div class="wr-start-fields">
        ${
          hasWidget &&
          html`<div class="wr-start-widget">${button("widget", "打开原作开场")}
            <p class="l-muted">可将作者开场中的设定填入下方。</p></div>`
        }
        ${field("identity", "你在故事中的身份", book.playerIdentity || "旅人")}
        ${(book.identityFields ?? []).map((row, index) => identityInput(row, `field-${index}`, config))}
        ${textField("name", "存档名称", { value: name, isProposed: true, required: true })}
        ${opening()}
        ${
          hasWidget &&
          html`<label class="ui-field" hidden><span>开场行动草稿</span>
            <textarea name="draft" rows="3" maxlength="8000"></textarea></label>`
        }
      </div>
    </div>`;
}

function newSave({ book, openings, mode, widgetState, widgetValues, isSkipped }: Beginning, entries: FormData): Save {
  const text = (name: string) => textOf(entries.get(name)).trim();
  const [name, identity] = [text("name"), text("identity")];
  if (!name || !identity) throw new Error("请填写身份和存档名称");
  const identityFields = book.identityFields ?? [];
  const answers: IdentityValue[] = identityFields.map(({ id, label }, index) => ({
    id,
    label,
    value: text(`field-${index}`),
  }));
  if (!widgetValues && !isSkipped && identityFields.some((row, index) => row.required && !answers[index]?.value))
    throw new Error("请填写所有必填身份项目");
  const known = new Set(identityFields.flatMap(({ id, sourceKey, label }) => [id, sourceKey, label]));
  for (const [key, value] of widgetValues ?? [])
    if (!known.has(key) && value.trim()) answers.push({ id: key, label: key, value: value.trim() });
  const drawn = mode === "draw" ? openings[Math.floor(Math.random() * openings.length)]?.nodeId : undefined;
  const save = startSave(book, name, identity, mode === "pick" ? text("opening") : (drawn ?? book.opening), answers);
  if (openingWidget(book)) save.input = text("draft");
  if (widgetState) save.widgetStates = { opening: widgetState };
  return save;
}

/** Why a choice is closed; empty when nothing is asked for. */
export function choiceReason(choice: Choice, flags: Flags, labels: Record<string, string> = {}): string {
  const { requires } = choice;
  const nameOf = (key: string) => (Object.hasOwn(labels, key) && labels[key]) || key;
  if (!requires) return "";
  if (typeof requires === "string") return `需要：${nameOf(requires)}`;
  if (Array.isArray(requires)) {
    const missing = requires.filter(key => !permits(key, flags));
    return `需要：${missing.map(nameOf).join("、")}`;
  }
  return Object.entries(requires)
    .filter(([key, value]) => !permits({ [key]: value }, flags))
    .map(([key, value]) => `${nameOf(key)}：${value === true ? "需达成" : value === false ? "需未达成" : value}`)
    .join("、");
}

/** Notes that someone appeared in a turn, on the evidence of its text. */
export function registerPerson(
  save: Save,
  turnId: string,
  name: string,
  quote: string,
  description: string,
): Character {
  const [person, passage] = [name.trim(), quote.trim()];
  const turn = save.turns.find(({ id }) => id === turnId);
  if (!person || !passage || !turn || !holdsPassage(turn.text, passage) || !passage.includes(person))
    throw new Error("出场片段须逐字引用本回合正文，并包含角色称呼");
  const known = findPerson(save, person);
  if (known && save.book.characters.includes(known) && !turn.encounters.includes(known.id))
    throw new Error("作者已经为这名角色指定出场回合，请在实际相遇后邀请");
  const character = known ?? {
    // The story may have named this person already; with the same id, an earlier invitation stays theirs.
    id: narrativeId(person),
    name: person,
    description: description.trim(),
    shared: passage,
    local: true,
  };
  if (!known) save.localCharacters = [...(save.localCharacters ?? []), character];
  if (!turn.encounters.includes(character.id)) turn.encounters.push(character.id);
  return character;
}

/** What the author keeps in view, such as the player's belongings. */
export function statePanels(save: Save): Markup {
  const flags = save.turns.at(-1)?.flags ?? {};
  const panels = save.book.panels ?? [];
  if (!panels.length) return nothing;
  return html`${panels.map(
    ({ title, items }) => html`
      <section class="wr-now">
        <h3 translate="no">${title}</h3>
        <dl class="passage-opening">${items.map(
          ({ key, label }) => html`<dt translate="no">${label}</dt>
            <dd>${describeFlag(Object.hasOwn(flags, key) ? flags[key] : undefined, "已获得", "未获得")}</dd>`,
        )}</dl>
      </section>`,
  )}`;
}

/** Our own words can be translated, the story's values can't. */
export function describeFlag(value: FlagValue | undefined, yes: string, no: string): Markup {
  if (value === undefined) return html`尚无记录`;
  if (typeof value === "boolean") return html`${value ? yes : no}`;
  return html`<span translate="no">${value}</span>`;
}
