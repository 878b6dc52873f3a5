import type { TaskDraft } from "../../contract/office";
import { uncited } from "./citations";
import type { OfficeContext } from "./office-context";
import { chatGoal, templates } from "./office-store";
import { agrees } from "./office-view";

/** What somebody has written or pasted for a task. */
const wordsIn = ({ prompt, sources }: TaskDraft): string[] => [
  prompt,
  ...sources.filter(({ path }) => !path).map(({ text }) => text),
];

/** A pasted deliverable has lost them. */
const plain = (text: string): string => uncited(text).trim();

/** Whether such words may go: somebody is asked when they stand nowhere else. */
export async function maySpare(
  { store, popup }: OfficeContext,
  words: string[],
  title: string,
  label: string,
): Promise<boolean> {
  const { flows, tasks, projectRuns = [] } = store;
  const known = [
    ...["", chatGoal, ...templates.values()],
    ...[...flows, ...tasks].map(({ prompt }) => prompt),
    // A copy begins with the blanks of its goal.
    ...tasks.map(({ template = "" }) => template),
    ...tasks.flatMap(({ sources, versions }) => [...sources, ...versions].map(({ text }) => text)),
    ...projectRuns.map(({ output }) => output),
  ].map(plain);
  if (words.every(text => known.includes(plain(text)))) return true;
  return agrees(popup, title, "这里写下或粘贴的文字没有存到别处，确认后无法找回。", label);
}

/** Whether another task may take the place of the one being written. */
export const mayReplaceDraft = (office: OfficeContext): Promise<boolean> =>
  maySpare(office, wordsIn(office.draft()), "替换正在写的任务？", "替换");
