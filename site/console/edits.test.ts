import { expect, test } from "vitest";
import { laidOver, mergedWords, remaining, wordsOf } from "./edits";

test("what somebody is changing stays over what is loaded beneath it, until it is stored", () => {
  const edits = { title: "夜", theme: { gold: "#111111" } };
  const loaded = { title: "屿", theme: { gold: "#222222", text: "#333333" }, favicon: "" };
  expect(laidOver(loaded, edits)).toEqual({ title: "夜", theme: { gold: "#111111", text: "#333333" }, favicon: "" });
  expect(remaining({ ...loaded, title: "夜" }, edits)).toEqual({ theme: { gold: "#111111" } });
  expect(remaining(laidOver(loaded, edits), edits)).toEqual({});
});

const texts: [what: string, text: string, words: string[]][] = [
  ["commas, semicolons and lines", "a，b;；c\n\n d", ["a", "b", "c", "d"]],
  ["the same word twice", "a\na", ["a", "a"]],
  ["nothing", " \n ", []],
];
for (const [what, text, words] of texts) test(`reads ${what}`, () => expect(wordsOf(text)).toEqual(words));

test("two who change the list of words at once both keep what they did", () => {
  expect(mergedWords(["a", "b", "new"], ["a", "b"], ["b", "mine"])).toEqual(["b", "new", "mine"]);
  expect(mergedWords(["a"], ["a"], ["a", "a"])).toEqual(["a", "a"]);
});
