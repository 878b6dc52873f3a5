import { expect, test } from "vitest";
import type { WorkContent } from "../../contract/works";
import { cloneJson } from "../works/creative-work";
import { moveRow, updateRow } from "../works/work-rows";
import { beginAnewWith, beginHistory, changedRow, recordChange, redoChange, undoChange } from "./desk-history";

const written: WorkContent = {
  chapters: [
    { title: "准假条", text: "七天。" },
    { title: "替班的人", text: "他没带雨靴。" },
  ],
  production: { plan: { summary: "七天假，七章。", steps: [] }, positions: { "1": { x: 5, y: 6 } } },
};
const novel = (content: WorkContent) => ({ kind: "novel" as const, content });
const write = (content: WorkContent, text: string, index = 0) => updateRow(novel(content), index, { text });

/** The texts of the first chapter, oldest step first. */
const steps = ({ undoStack }: { undoStack: WorkContent[] }) =>
  undoStack.map(({ chapters }) => chapters?.[0]?.text).join(" ");

type Step = [afterMs: number, change: (content: WorkContent) => WorkContent];

/** Shows one content after the other, each so many milliseconds after the last one. */
function shown(changes: Step[]) {
  let now = 0;
  return changes.reduce((history, [afterMs, change]) => {
    now += afterMs;
    return recordChange(history, change(history.content), now);
  }, beginHistory(written));
}

test("letters without a pause are one step, as long as they go into the same field", () => {
  const history = shown([
    [100, content => write(content, "七")],
    [900, content => write(content, "七天")],
    [1000, content => write(content, "七天假")],
    [100, content => write(content, "雨靴", 1)],
    [100, content => write(content, "七天假。")],
  ]);
  expect(steps(history)).toBe("七天。 七天 七天假 七天假");
});

test("letters that are taken back at once leave no step, unless the plan has gone with them", () => {
  const typed: Step[] = [
    [100, content => write(content, "七")],
    [2000, content => write(content, "七天")],
    [100, content => write(content, "七")],
  ];
  expect(steps(shown(typed))).toBe("七天。");
  expect(steps(shown([...typed, [100, content => write(content, "七月")]]))).toBe("七天。 七");
  const withoutPlan = (content: WorkContent) => ({ ...content, production: { positions: {} } });
  const moved: WorkContent = { ...written, production: { ...written.production, positions: {} } };
  const history = recordChange(beginHistory(moved), write(withoutPlan(moved), "七"), 1);
  expect(recordChange(history, write(withoutPlan(moved), "七天。"), 2).undoStack).toEqual([moved]);
});

test("a word that takes long to compose is one step, and its letters never come back", () => {
  const startedAt = 5000;
  let history = recordChange(beginHistory(written), write(written, "七天。潮"), 1000);
  for (const [now, text] of [
    [startedAt, "七天。潮sh"],
    [9000, "七天。潮shui"],
    [15_000, "七天。潮水"],
  ] as const)
    history = recordChange(history, write(history.content, text), now, startedAt);
  expect(steps(history)).toBe("七天。 七天。潮");
});

test("what another tab has saved isn't taken back, but what is written after it is", () => {
  const saved = write(written, "另一扇窗写的。");
  beginAnewWith(saved);
  const history = recordChange(shown([[100, content => write(content, "七")]]), saved, 5000);
  expect(steps(history)).toBe("");
  expect(steps(recordChange(history, write(saved, "八"), 9000))).toBe("另一扇窗写的。");
});

test("however much is typed after it, a deleted chapter comes back", () => {
  const removal = (content: WorkContent) => ({ ...content, chapters: content.chapters?.slice(1) });
  const letters = Array.from(
    { length: 40 },
    (_, count): Step => [200, content => write(content, "字".repeat(count + 1))],
  );
  let history = shown([[100, removal], ...letters]);
  expect(history.undoStack).toHaveLength(2);
  history = undoChange(undoChange(history) ?? history) ?? history;
  expect(history.content).toBe(written);
});

test("thirty steps are kept, and a change after an undo ends what could be redone", () => {
  let history = shown(Array.from({ length: 31 }, (_, count): Step => [2000, content => write(content, String(count))]));
  for (let step = 0; step < 30; step++) history = undoChange(history) ?? beginHistory({});
  expect(history.content.chapters?.[0]?.text).toBe("0");
  expect(undoChange(history)).toBeUndefined();
  history = redoChange(history) ?? history;
  expect(history.content.chapters?.[0]?.text).toBe("1");
  // The page shows what it was given, which is no change of its own.
  expect(recordChange(history, history.content, 1e6)).toBe(history);
  history = recordChange(history, write(history.content, "新的一句"), 1e6);
  expect(redoChange(history)).toBeUndefined();
});

test("a save that answers with equal records adds no step, and neither does a plan that no longer fits", () => {
  const history = shown([
    [100, content => cloneJson(content)],
    [100, content => ({ ...content, production: { ...content.production, plan: undefined } })],
  ]);
  expect(history.undoStack).toEqual([]);
  const empty = recordChange(
    history,
    { ...history.content, chapters: [...(written.chapters ?? []), { title: "", text: "" }] },
    1,
  );
  expect(empty.undoStack).toHaveLength(1);
});

test("a card that is pushed along by its keys is one step", () => {
  const push = (x: number, y: number) => (content: WorkContent) => ({
    ...content,
    production: { ...content.production, positions: { "1": { x, y } } },
  });
  expect(
    shown([
      [100, push(15, 6)],
      [100, push(25, 16)],
      [100, push(25, 26)],
    ]).undoStack,
  ).toEqual([written]);
});

test("an undo knows which chapter it is about", () => {
  expect(changedRow(written, write(written, "雨靴", 1))).toBe(1);
  expect(changedRow(written, moveRow(novel(written), 1, 0))).toBe(0);
  expect(changedRow(written, { ...written, chapters: written.chapters?.slice(0, 1) })).toBe(1);
  expect(changedRow(written, { ...written, character_notes: "怕黑" })).toBeUndefined();
});
