import type { ModelMessage } from "../../contract/bridge";
import { cutText, inAnyRoom } from "../../contract/chat";
import { isSameTree } from "../../contract/clone-tree";
import type { Book, Draft } from "../../contract/library";
import { type Fields, fieldsOf, inLines, isRecord, pick, recordsOf, textOf } from "../../contract/loose-values";
import { readSiteConfig, toldApart, type WorldBookRow, withEntries } from "../../contract/site-config";
import { keepEntries, whileResting } from "../../kit/dialogs";
import { failureText, showStatus } from "../../kit/failures";
import { option, selectField } from "../../kit/form-fields";
import { html } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { dialog } from "../../kit/world-ui";
import { CHANGES, fieldsIn, questionsIn, storyOf, tellWork, WORDING } from "../../service/replica-studio-assist";
import { jsonIn, newest, startOf } from "../../story/plain-text";
import { changeStory, openSettings } from "../../story/site-config-draft";
import { websiteConfig } from "../../story/site-config-export";
import { openingOf } from "../../story/world-engine";
import { updateSiteField, usualLore } from "./site-config-form";

const fields = {
  name: "作品名称",
  summary: "简介",
  description: "详细介绍",
  pre_prompt: "主提示词",
  opening: "开场白",
  suggested: "建议行动",
  world: "世界书条目",
  pre_text: "前置词",
  post_text: "后置词",
};
type FieldName = keyof typeof fields;
const names = Object.keys(fields) as FieldName[];

type Proposal = Partial<Record<Exclude<FieldName, "suggested" | "world">, string>> & {
  suggested?: string[];
  world?: WorldBookRow[];
};

const SYSTEM = `根据互动作品与用户要求生成候选，只输出 JSON 对象。字段可为 name、summary、description、pre_prompt、opening、suggested（字符串数组）、world（含 name、keywords、content 的数组）、pre_text、post_text。仅返回请求字段。opening 是玩家读到的第一段，新对话有 greetings 时以其中一行代替它；pre_prompt 写给叙事模型，pre_text 与 post_text 每回合接在玩家输入的前后交给它。${WORDING}${CHANGES}`;

/** Reads a model's answer: the fields that were asked for, in the lengths that the work can hold. */
export function proposal(raw: string, target: string, notice = ""): Proposal {
  const answer = jsonIn(raw, !!notice);
  if (answer === undefined) throw new Error(notice || "模型没有按约定的格式回答，请再试一次。");
  const values = fieldsIn(answer, target);
  const found: Proposal = {};
  for (const name of names) {
    const value = values[name];
    if (target !== "all" && target !== name) continue;
    if (name === "suggested") {
      const questions = questionsIn(value);
      if (questions.length > 0) found.suggested = questions.slice(0, 10);
    } else if (name === "world") {
      const rows = recordsOf([value].flat()).filter(row => textOf(row.name).trim() && inLines(row.content).trim());
      if (rows.length > 0) found.world = rows.slice(0, 40).map(worldRow);
    } else {
      const text = inLines(value).trim();
      if (text) found[name] = startOf(text, name === "name" ? 250 : 40_000);
    }
  }
  if (Object.keys(found).length === 0) throw new Error("候选未包含所选字段，请修改要求后重试。");
  return found;
}

const worldRow = ({ name, keywords, content }: Fields): WorldBookRow => ({
  name: startOf(textOf(name), 250),
  keywords: startOf(Array.isArray(keywords) ? keywords.map(textOf).join("，") : textOf(keywords), 2000),
  content: startOf(inLines(content), 30_000),
  ...usualLore,
});

export function applyProposal(book: Book, found: Proposal): void {
  const { name, summary, world: written, suggested, opening, pre_prompt, ...texts } = found;
  const world = written ? withStory(book, written) : [];
  if (name) book.title = name;
  if (summary) book.summary = summary;
  if (!isRecord(book.siteConfig) && world.length === 0 && Object.keys(texts).length === 0) {
    changeStory(book, { opening_statement: opening, pre_prompt, suggested_questions: suggested });
    return;
  }
  const config = openSettings(book);
  if (world.length > 0) config.world_book = world;
  if (suggested) {
    config.suggested_questions = suggested;
    book.suggestedActions = [...suggested];
  }
  if (opening) {
    config.opening_statement = opening;
    const node = openingOf(book);
    if (node) node.text = opening;
  }
  if (pre_prompt) updateSiteField(book, "pre_prompt", { type: "textarea", value: pre_prompt });
  if (texts.description) config.source_description = texts.description;
  for (const key of ["pre_text", "post_text"] as const) if (texts[key]) config[key] = texts[key];
}

/** Corrects the story's own entries where they stand, and gives the studio's with what has been written of them. */
function withStory(book: Book, written: WorldBookRow[]): WorldBookRow[] {
  const own = (book.worldEntries ?? []).filter(({ visibility }) => visibility !== "private");
  const { world_book = [] } = readSiteConfig(fieldsOf(book.siteConfig));
  const rows = withEntries([...own.map(({ name, text }) => ({ name, content: text })), ...world_book], written);
  for (const [place, entry] of own.entries()) entry.text = textOf(rows[place]?.content);
  return rows.slice(own.length);
}

function describe(found: Proposal): string {
  const value = (name: FieldName) => {
    if (name === "suggested") return found.suggested?.join("\n");
    if (name === "world") return found.world?.map(row => `${row.name} · ${row.content}`).join("\n");
    return found[name];
  };
  return names
    .filter(name => found[name])
    .map(name => `${fields[name]}\n${value(name)}`)
    .join("\n\n");
}

/** What a model must know of a work to write in it. The entries can be long and come last, or they would push out the rest. */
export function toldOf(draft: Draft): Fields {
  const { lang, name, summary, description, config } = websiteConfig(draft);
  const { pre_prompt, opening_statement: opening, suggested_questions: suggested, pre_text, post_text } = config;
  const { people, entries, scenes } = storyOf(draft.book);
  const rows = recordsOf(config.world_book).map(row => pick(row, ["name", "keywords", "content"]));
  const world = toldApart([...entries, ...rows]);
  const texts = { lang, name, summary, description, pre_prompt, opening, suggested, pre_text, post_text };
  const greetings = config.ai_opening_statements;
  return { ...texts, greetings, people, knowledge: config.knowledge_base, world, scenes };
}

/** Writes the main fields of a work with a model. */
export function websiteAssistant(ctx: PageContext, draft: Draft, done: () => void): void {
  let pending: Proposal | undefined;
  /** The work as the model was told of it. */
  let told: Fields = {};
  let talk: ModelMessage[] = [];
  const box = dialog(
    "AI 创作助手",
    html`<div class="la-form">
      ${selectField("range", "填充范围", html`${option("all", "整部作品")}${names.map(name => option(name, fields[name]))}`)}
      ${selectField(
        "model",
        "写作模型",
        html`${option("", "跟随创作设置")}${ctx.db.settings.connections.map(({ id, name, model }) => option(id, name || model, false, "no"))}`,
      )}
      <label class="ui-field"><span>创作想法或修改要求</span><textarea class="st-sheet" name="wish" translate="no"></textarea></label>
      <div class="ui-actions"><button type="button" class="wr-btn" data-ask>生成方案</button></div>
      <p class="l-muted" role="status"></p>
      <label class="ui-field" data-review hidden><span>候选方案</span><textarea class="st-sheet book" name="review" readonly translate="no"></textarea></label>
    </div>`,
    () => {
      if (!pending) throw new Error("请先生成方案。");
      const [found, before] = [pending, told];
      told = toldOf(draft);
      // The dialog lies over the page, so another window has written there.
      const news = names.filter(name => found[name] && !isSameTree(before[name], told[name]));
      if (news.length > 0)
        throw new Error(
          `${news.map(name => fields[name]).join("、")}在别的窗口有了改动，模型还没有读到。再按一次，就用候选代替。`,
        );
      applyProposal(draft.book, found);
      done();
    },
    "采用候选",
  );
  const find = <Kind extends HTMLElement>(selector: string) => box.querySelector(selector) as Kind;
  const [range, model] = [find<HTMLSelectElement>("[name=range]"), find<HTMLSelectElement>("[name=model]")];
  const [wish, review] = [find<HTMLTextAreaElement>("[name=wish]"), find<HTMLTextAreaElement>("[name=review]")];
  const [button, take] = [find<HTMLButtonElement>("[data-ask]"), find<HTMLButtonElement>("[type=submit]")];
  const say = (text: string, isFailure?: boolean) => showStatus(find("[role=status]"), text, isFailure);
  const abort = new AbortController();
  const show = (found?: Proposal) => {
    pending = found;
    take.hidden = !found;
    button.classList.toggle("primary", !found);
    find("[data-review]").hidden = !found;
    review.value = found ? describe(found) : "";
  };

  async function request(): Promise<void> {
    const { value: asked } = wish;
    if (!asked.trim()) return wish.focus();
    range.disabled = true;
    show();
    say("正在生成候选…");
    try {
      const question: ModelMessage = { role: "user", content: JSON.stringify({ 字段: range.value, 要求: asked }) };
      const work = toldOf(draft);
      let notice = "";
      const answer = await ctx.api.chat({
        purpose: "create",
        connectionId: model.value || undefined,
        onCut: cut => (notice = cutText(cut, "模型的回答")),
        signal: abort.signal,
        ...inAnyRoom(room => [
          { role: "system", content: SYSTEM },
          { role: "user", content: `作品：\n${tellWork(work, range.value, asked, room)}` },
          ...newest(talk.slice(-8), room / 2, one => one.content),
          question,
        ]),
      });
      const found = proposal(answer, range.value, notice);
      told = work;
      talk.push(question, { role: "assistant", content: JSON.stringify(found) });
      show(found);
      // What has been written since is the next question.
      if (wish.value === asked) wish.value = "";
      say(`${notice}可采用候选，也可补充要求继续修改。`);
    } catch (error) {
      if (!abort.signal.aborted) say(`生成失败：${failureText(error)}`, true);
    }
    range.disabled = false;
  }
  button.addEventListener("click", () => void whileResting(button, request));
  range.addEventListener("change", () => {
    talk = [];
    show();
    say("");
  });
  box.addEventListener("close", () => abort.abort());
  show();
  // The choices above it have their usual answers.
  wish.focus();
  keepEntries(ctx, box, draft.id);
}
