import { expect, test } from "vitest";
import { calls } from "./calls";
import { characters } from "./characters";
import { comments } from "./comments";
import { people } from "./people";
import { posts } from "./posts";
import { reports } from "./reports";
import { rooms, speakers } from "./rooms";
import { submissions } from "./submissions";
import { violations } from "./violations";
import { voices } from "./voices";
import { weekly } from "./weekly";
import { genres } from "./world";
import { worlds } from "./worlds";

const sorted = (names: Iterable<string>) => [...new Set(names)].sort();

test("everybody and everything that the content names is there", () => {
  const ids = [...worlds, ...characters].map(one => one.id);
  const waiting = submissions.map(one => one.id);
  expect(waiting.filter(id => ids.includes(id))).toEqual([]);
  expect(ids).toHaveLength(new Set(ids).size);
  const known = new Set(people.map(one => one.id));
  const named = [
    ...[...worlds, ...characters].map(one => one.author),
    ...comments.flatMap(({ by, replies = [] }) => [by, ...replies.map(reply => reply.by)]),
    ...submissions.map(one => one.author),
    ...calls.map(([, by]) => by),
    ...reports.flatMap(({ said }) => said.map(([by]) => by)),
    ...violations.map(({ by }) => by),
    ...voices.flatMap(({ by = [] }) => by),
    ...posts.flatMap(({ by, comments = [] }) => [by, ...comments.map(([by]) => by)]),
    ...rooms.flatMap(({ two = [], talk }) => [...two, ...talk.map(([by]) => by)]),
    ...speakers.map(one => one.by),
    ...people.flatMap(({ following = [], friends = [], blocked = [] }) => [...following, ...friends, ...blocked]),
  ];
  expect(named.filter(id => !known.has(id))).toEqual([]);
  const marked = people.flatMap(({ favourites = [], likes = [] }) => [...favourites, ...likes]);
  const told = [...comments.map(one => one.world), ...calls.map(([, , world]) => world), ...weekly.worlds, ...marked];
  expect(told.filter(id => !ids.includes(id))).toEqual([]);
});

test("every genre has its worlds, and every scene of a world can be reached", () => {
  for (const genre of genres) expect(worlds.filter(one => one.genre === genre).length).toBeGreaterThanOrEqual(4);
  for (const { id, choices = [], scenes = [], people: met = [] } of worlds) {
    const led = [choices, ...scenes.map(scene => scene.choices ?? [])].flat().map(([, to]) => to);
    expect([id, sorted(led)]).toEqual([id, sorted(scenes.map(scene => scene.id))]);
    const names = met.map(one => one.name);
    expect(scenes.flatMap(scene => scene.meets ?? []).filter(name => !names.includes(name))).toEqual([]);
  }
});
