import { expect, test } from "vitest";
import type { RelationshipGraph } from "../../contract/play";
import { indexNetwork, layoutNetwork, tieBetween } from "./people-network";

const graphOf = (people: string, ties: string[]): RelationshipGraph => ({
  nodes: Array.from(people, id => ({ id, name: id, isPlayer: id === "我" })),
  edges: ties.map(([source = "", target = ""], index) => ({ source, target, count: ties.length - index, label: "" })),
  events: [],
});
const layout = (people: string, ties: string[]) => layoutNetwork(indexNetwork(graphOf(people, ties)));

test("one person alone stands in the smallest drawing", () => {
  expect(layout("我", [])).toMatchObject({ width: 110, height: 110, points: new Map([["我", { x: 46, y: 36 }]]) });
});

test("rings lie around the player, and whoever is further away stands further out", () => {
  const { groups, points } = layout("甲乙丙丁我", ["我甲", "我乙", "我丙", "丙丁"]);
  expect(groups[0]?.radii).toEqual([76, 152]);
  const [player, last] = [points.get("我"), points.get("丁")];
  expect([(last?.x ?? 0) - (player?.x ?? 0), last?.y]).toEqual([152, player?.y]);
});

test("people who have nothing to do with each other stand apart, in rows", () => {
  const { groups } = layout("我甲乙", []);
  expect(groups.map(({ x, y }) => [x, y])).toEqual([
    [0, 0],
    [100, 0],
    [0, 94],
  ]);
});

test("a pair counts what either did to the other; unknown people count nothing", () => {
  const { neighbours } = indexNetwork(graphOf("我甲乙", ["我甲", "乙我", "甲我", "我谁"]));
  expect(neighbours.get("我")).toEqual([
    { id: "甲", count: 6 },
    { id: "乙", count: 3 },
  ]);
});

test("a line between two people bends around the one who stands between them", () => {
  const { points } = layout("我甲乙", ["我甲", "我乙", "甲乙"]);
  const [from, to] = [points.get("甲"), points.get("乙")];
  if (!from || !to) throw new Error("Nobody is there");
  expect(tieBetween(from, to, points.values())).toContain("Q");
  expect(tieBetween(from, to, [from, to])).toContain("L");
});
