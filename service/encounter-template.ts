import type { Draft } from "../contract/library";
import { type Fields, fieldsOf, textOf } from "../contract/loose-values";
import { longestEncounter } from "../contract/studio";
import { newDraft } from "../story/author-model";
import { startOf } from "../story/plain-text";

const COMPANION = "companion";

/** A small world in which the player meets one person, in one of two ways. */
export function encounterDraft(input: unknown): Draft {
  const form = fieldsOf(input);
  const title = read(form, "title", "作品名");
  const name = read(form, "name", "人物姓名");
  const description = read(form, "description", "公开人物设定");
  const opening = read(form, "opening", "开场");
  if (!Array.isArray(form.branches) || form.branches.length !== 2) throw new Error("请填写两种选择及其后果。");
  const branches = form.branches.map(value => {
    const branch = fieldsOf(value);
    return { label: read(branch, "label", "选项"), text: read(branch, "text", "共同经历") };
  });
  if (["label", "text"].some(key => new Set(branches.map(branch => branch[key as "label"])).size === 1))
    throw new Error("两条时间线需要各自的选择与经历。");

  const draft = newDraft(title);
  Object.assign(draft.book, {
    summary: startOf(opening, 160),
    characters: [{ id: COMPANION, name, description }],
    nodes: [
      {
        id: "opening",
        title: "初遇之前",
        text: opening,
        choices: branches.map(({ label }, index) => ({ label, to: `encounter-${index + 1}` })),
      },
      ...branches.map(({ label, text }, index) => ({
        id: `encounter-${index + 1}`,
        title: label,
        text: `${name} · ${text}`,
        encounters: [COMPANION],
        choices: [],
        ending: true,
      })),
    ],
  });
  return draft;
}

function read(form: Fields, key: keyof typeof longestEncounter, label: string): string {
  const most = longestEncounter[key];
  const text = typeof form[key] === "string" ? textOf(form[key]).trim() : "";
  if (!text || text.length > most) throw new Error(`请检查${label}，最多 ${most} 字。`);
  return text;
}
