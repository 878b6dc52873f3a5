import { expect, test } from "vitest";
import { smallBook, smallLibrary, smallSave } from "../story/fixtures";
import type { Bond, Library } from "./library";
import { changed, changeOf, OUT_OF_STEP, recordsIn } from "./library-changes";

const turn = (id: string, more: object = {}) => ({ id, text: "雾。", flags: {}, ...more });
const old = {
  id: "save",
  book: { nodes: [{ id: "quay" }, { id: "lamp" }] },
  turns: ["a", "b", "c", "d"].map(id => turn(id)),
  usage: [{ ms: 1 }, { ms: 2 }, { ms: 3 }],
  input: "往前走",
  widgets: { "a:0": { lit: true } },
};
const [a, b, c, d] = old.turns;

const cases: [what: string, now: unknown, longest: number][] = [
  ["nothing", structuredClone(old), 0],
  ["a turn more", { ...old, turns: [...old.turns, turn("e")] }, 130],
  ["the last turn written anew", { ...old, turns: [a, b, c, turn("e")] }, 130],
  ["a flag deep inside", { ...old, turns: [a, turn("b", { flags: { seen: true } }), c, d] }, 160],
  ["turns in another order, one of them changed", { ...old, turns: [d, b, turn("a", { text: "灯。" }), c] }, 220],
  ["the oldest use forgotten for a new one", { ...old, usage: [...old.usage.slice(1), { ms: 4 }] }, 110],
  ["a member gone", { ...old, input: undefined }, 40],
  ["a member more", { ...old, archived: true }, 60],
  ["members in another order", Object.fromEntries(Object.entries(old).reverse()), 600],
  ["a member by an odd name", { ...old, widgets: JSON.parse('{"a:0":{"lit":true},"__proto__":{"lit":1}}') }, 90],
  ["a list in place of a record", { ...old, book: [] }, 50],
  ["another value", null, 20],
];
test.each(cases)("tells %s in few words, and makes it of the old value", (_what, now, longest) => {
  const before = JSON.stringify(old);
  const change = changeOf(old, now);
  expect(JSON.stringify(change ?? "").length - 2).toBeLessThanOrEqual(longest);
  const result = change ? changed(old, JSON.parse(JSON.stringify(change))) : old;
  expect(JSON.stringify(result)).toBe(JSON.stringify(now));
  expect(JSON.stringify(old)).toBe(before);
});

const foreign = [
  null,
  {},
  { members: [["turns", { elements: [{ from: 0, to: 9 }] }]] },
  { members: [["turns", { elements: [{ at: 4, change: { put: 1 } }] }]] },
  { members: [["turns", { elements: [{ at: 0.5, change: { put: 1 } }] }]] },
  { members: [["missing", { members: [] }]] },
  { members: ["turns"] },
  { elements: [] },
];
test.each(foreign)("refuses what doesn't fit the old value: %j", change =>
  expect(() => changed(old, change)).toThrow(OUT_OF_STEP),
);

const library = smallLibrary({
  books: [smallBook()],
  saves: [smallSave(["雾"], { id: "a" }), smallSave(["雾"], { id: "b" }), smallSave(["雾"], { id: "c" })],
  bonds: [{ id: "wen", draft: "" } as Bond],
  drafts: [{ id: "d", updatedAt: "", mode: "simple", book: smallBook(), replicaPreviewSaves: [smallSave()] }],
});
const told: [what: string, edit: (now: Library) => void, told: string[]][] = [
  ["nothing", () => {}, []],
  ["a turn", ({ saves: [, b] }) => void b?.turns.push(...smallSave().turns), ["saves b"]],
  [
    "a save gone and another come",
    ({ saves }) => saves.splice(0, 1, smallSave([""], { id: "e" })),
    ["saves a", "saves e"],
  ],
  ["saves in another order", ({ saves }) => saves.reverse(), []],
  ["a line that is typed", ({ saves: [a] }) => Object.assign(a ?? {}, { input: "走", replicaLines: [] }), []],
  [
    "one typed in a preview",
    ({ drafts: [d] }) => void Object.assign(d?.replicaPreviewSaves?.[0] ?? {}, { input: "走" }),
    [],
  ],
  ["a letter that is typed", ({ bonds: [bond] }) => Object.assign(bond ?? {}, { draft: "在吗" }), []],
  ["a preview gone", ({ drafts: [d] }) => void d?.replicaPreviewSaves?.pop(), ["drafts d"]],
  ["words of a closed form", ({ settings }) => Object.assign(settings, { unsentEntries: {} }), []],
  ["a setting", ({ settings }) => Object.assign(settings, { muted: true }), ["settings muted"]],
];
test.each(told)("tells whom %s concerns", (_what, edit, told) => {
  const now = structuredClone(library);
  edit(now);
  const change = changeOf(library, now);
  const stored = change ? (changed(library, change) as Library) : library;
  expect(recordsIn(library, stored).map(({ kind, id }) => `${kind} ${id}`)).toEqual(told);
});
