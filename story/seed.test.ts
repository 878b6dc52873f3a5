import { expect, test } from "vitest";
import { validBook } from "../contract/library-check";
import { offlineRetelling } from "./offline-retell";
import { seedBooks } from "./seed";

const passages = seedBooks.flatMap(book => book.nodes.map(node => ({ book, node })));

test("the host accepts the sample worlds, and their texts have their length", () => {
  expect(seedBooks.every(book => validBook(book))).toBe(true);
  expect(passages).toHaveLength(18);
  for (const { book, node } of passages) {
    expect(node.text.length, node.id).toBeGreaterThanOrEqual(39);
    expect(node.text.length, node.id).toBeLessThanOrEqual(111);
    expect(node.text, node.id).toContain("你");
    if (book.id !== "mist-harbor") expect(node.text, node.id).not.toContain("\n");
  }
});

test("a passage told again alternates between its two tellings", () => {
  for (const { book, node } of passages) {
    const retelling = offlineRetelling(book, node, node.text) ?? "";
    expect(retelling.length, node.id).toBeGreaterThanOrEqual(48);
    expect(retelling.length, node.id).toBeLessThanOrEqual(112);
    expect(retelling, node.id).toContain("你");
    expect(offlineRetelling(book, node, retelling)).toBe(node.text);
  }
});

test("an edited passage or another edition isn't told again", () => {
  const { book, node } = passages[0] as (typeof passages)[number];
  expect(offlineRetelling(book, { ...node, text: "改过。" }, "")).toBeNull();
  expect(offlineRetelling({ ...book, version: 2 }, node, "")).toBeNull();
  expect(offlineRetelling({ ...book, id: "other" }, node, "")).toBeNull();
});
