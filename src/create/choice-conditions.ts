import type { Choice, Flags } from "../../contract/library";
import { keepEntries } from "../../kit/dialogs";
import { writeInto } from "../../kit/field-steps";
import { entry } from "../../kit/form-fields";
import { html } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { dialog } from "../../kit/world-ui";
import { parseFlagText } from "../../story/author-model";
import { readEffects } from "../../story/world-engine";

interface Rules {
  requires: string;
  set: string;
  add: string;
}

const sample = { requires: { 持有信件: true }, set: { 持有信件: false, 已交信: true }, add: { 信任: 1 } };

const asText = (value: unknown): string => JSON.stringify(value, null, 2);

/** What a choice asks for. What is only named must be true. */
export function neededFlags({ requires }: Choice): Flags {
  const names = typeof requires === "string" ? [requires] : requires;
  return Array.isArray(names) ? Object.fromEntries(names.map(name => [name, true])) : (names ?? {});
}

/** What a choice asks for and does, as an author edits it. */
export function rulesText(choice: Choice): Rules {
  const { set, add } = readEffects(choice.effects);
  return { requires: asText(neededFlags(choice)), set: asText(set), add: asText(add) };
}

export function applyRulesText(choice: Choice, text: Rules): void {
  const [requires, set, add] = [text.requires, text.set, text.add].map(parseFlagText) as [Flags, Flags, Flags];
  if (!Object.values(add).every(value => Number.isFinite(value))) throw new Error("增减值应为数字。");
  const has = (flags: Flags) => Object.keys(flags).length > 0;
  if (has(requires)) choice.requires = requires;
  else delete choice.requires;
  if (has(set) || has(add)) choice.effects = { set, ...(has(add) && { add: add as Record<string, number> }) };
  else delete choice.effects;
}

/** `choiceNow` finds the choice at a place again when the author confirms; it may have gone meanwhile. */
export function editFlags(ctx: PageContext, place: string, choiceNow: () => Choice, done: () => void): void {
  const text = rulesText(choiceNow());
  const area = (name: keyof Rules, label: string, rows: number) =>
    html`<label class="ui-field"><span>${label}</span><textarea class="st-sheet code" name="${name}" style="--rows:${rows}" translate="no">${text[name]}</textarea></label>`;
  const box = dialog(
    "条件与效果",
    html`<div class="la-form">
      <p class="la-note">前置条件满足时显示选项。读者选择后写入变量。使用 JSON 键值，例如 {"获得车票":true}。</p>
      <div><button type="button" class="wr-btn small" data-sample>填入交信规则模板</button></div>
      ${area("requires", "前置条件", 4)}${area("set", "选择后的变量", 3)}${area("add", "数值增减", 2)}
    </div>`,
    form => {
      const read = (name: keyof Rules) => entry(form, name);
      applyRulesText(choiceNow(), { requires: read("requires"), set: read("set"), add: read("add") });
      done();
    },
    "应用设置",
  );
  box.querySelector("[data-sample]")?.addEventListener("click", () => {
    for (const [name, value] of Object.entries(sample)) {
      const field = box.querySelector(`[name=${name}]`) as HTMLTextAreaElement;
      writeInto(field, asText(value));
      field.focus();
    }
  });
  keepEntries(ctx, box, `${place} ${choiceNow().label}`);
}
