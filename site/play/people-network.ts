import type { GraphEvent, RelationshipGraph } from "../../contract/play";

type Person = RelationshipGraph["nodes"][number];

/** The graph by person, built once for each graph that arrives. */
export interface Network {
  people: Map<string, Person>;
  /** The people whom a person has to do with, and how often, most first. */
  neighbours: Map<string, { id: string; count: number }[]>;
  /** What a person did or met, latest first. */
  histories: Map<string, GraphEvent[]>;
}

export function indexNetwork({ nodes, edges, events }: RelationshipGraph): Network {
  const people = new Map(nodes.map(person => [person.id, person]));
  const counts = new Map(nodes.map(({ id }) => [id, new Map<string, number>()]));
  for (const { source, target, count } of edges)
    for (const [one, other] of source === target
      ? [[source, target]]
      : [
          [source, target],
          [target, source],
        ]) {
      const known = counts.get(one ?? "");
      if (known && other && people.has(other)) known.set(other, (known.get(other) ?? 0) + count);
    }
  const histories = new Map(nodes.map(({ id }) => [id, [] as GraphEvent[]]));
  for (const event of events.toSorted((one, other) => other.turn - one.turn))
    for (const id of new Set([event.source, event.target])) histories.get(id)?.push(event);
  return {
    people,
    neighbours: new Map(
      Array.from(counts, ([id, known]) => [
        id,
        Array.from(known, ([id, count]) => ({ id, count })).sort((one, other) => other.count - one.count),
      ]),
    ),
    histories,
  };
}

export interface Point {
  x: number;
  y: number;
}

/** People who have to do with each other, in rings around the one who has to do with most. */
interface Group extends Point {
  width: number;
  height: number;
  centre: Point;
  radii: number[];
  points: Map<string, Point>;
}

interface NetworkLayout {
  width: number;
  height: number;
  groups: Group[];
  /** By person, within the whole drawing. */
  points: Map<string, Point>;
}

const GAP = 8;

export function layoutNetwork({ people, neighbours }: Network): NetworkLayout {
  const neighboursOf = (id: string) => neighbours.get(id) ?? [];
  const order = [...people.values()].sort(
    (one, other) =>
      Number(other.isPlayer) - Number(one.isPlayer) || neighboursOf(other.id).length - neighboursOf(one.id).length,
  );
  const placed = new Set<string>();
  const groups: Group[] = [];
  for (const { id } of order) {
    if (placed.has(id)) continue;
    const levels: string[][] = [];
    placed.add(id);
    for (let level = [id]; level.length > 0; level = nextLevel(level)) levels.push(level);
    groups.push(frameGroup(levels));
  }

  function nextLevel(level: string[]): string[] {
    const next: string[] = [];
    for (const { id } of level.flatMap(neighboursOf))
      if (!placed.has(id)) {
        placed.add(id);
        next.push(id);
      }
    return next;
  }

  const { width, height } = pack(groups);
  const points = groups.flatMap(({ x, y, points }) =>
    Array.from(points, ([id, point]) => [id, { x: tenth(x + point.x), y: tenth(y + point.y) }] as const),
  );
  return { width: tenth(width), height: tenth(height), groups, points: new Map(points) };
}

function frameGroup(levels: string[][]): Group {
  const radii: number[] = [];
  const raw = levels.flatMap((level, depth) => {
    const radius = depth && Math.max((radii.at(-1) ?? 0) + 76, (level.length * 100) / (2 * Math.PI));
    radii.push(radius);
    return level.map((id, index) => {
      const angle = level.length === 1 ? 0 : (2 * Math.PI * index) / level.length - Math.PI / 2 + 0.38 * depth;
      return { id, x: radius * Math.cos(angle), y: radius * Math.sin(angle) };
    });
  });
  const [left, right] = ends(raw.map(({ x }) => x));
  const [top, bottom] = ends(raw.map(({ y }) => y));
  const centre = { x: 46 - left, y: 36 - top };
  return {
    x: 0,
    y: 0,
    width: right - left + 92,
    height: bottom - top + 86,
    centre,
    radii: radii.slice(1),
    points: new Map(raw.map(({ id, x, y }) => [id, { x: x + centre.x, y: y + centre.y }])),
  };
}

/** Sets the groups side by side, in rows. */
function pack(groups: Group[]): { width: number; height: number } {
  const area = groups.reduce((sum, { width, height }) => sum + width * height, 0);
  const rowWidth = Math.max(240, 1.5 * Math.sqrt(area), ...groups.map(({ width }) => width));
  let [x, y, rowHeight, width] = [0, 0, 0, 110];
  for (const group of groups) {
    if (x > 0 && x + group.width > rowWidth) [x, y, rowHeight] = [0, y + rowHeight + GAP, 0];
    Object.assign(group, { x, y });
    width = Math.max(width, x + group.width);
    rowHeight = Math.max(rowHeight, group.height);
    x += group.width + GAP;
  }
  return { width, height: Math.max(110, y + rowHeight) };
}

const ends = (values: number[]): [least: number, most: number] =>
  values.reduce(([least, most], value) => [Math.min(least, value), Math.max(most, value)], [Infinity, -Infinity]);

/** People are drawn as circles of this radius. */
export const PERSON = 15;
const BEND = 4 * PERSON;

/** The line between two people as a path. It bends around whoever stands in its way. */
export function tieBetween(from: Point, to: Point, everybody: Iterable<Point>): string {
  const [right, down] = [to.x - from.x, to.y - from.y];
  const length = Math.hypot(right, down);
  for (const { x, y } of everybody) {
    const along = ((x - from.x) * right + (y - from.y) * down) / length;
    const beside = Math.abs((x - from.x) * down - (y - from.y) * right) / length;
    if (along <= PERSON || along >= length - PERSON || beside > PERSON) continue;
    const turn = BEND / length;
    const middle = [(from.x + to.x) / 2 + down * turn, (from.y + to.y) / 2 - right * turn].map(tenth);
    return `M${from.x} ${from.y}Q${middle.join(" ")} ${to.x} ${to.y}`;
  }
  return `M${from.x} ${from.y}L${to.x} ${to.y}`;
}

export const tenth = (value: number): number => Math.round(value * 10) / 10;

/** Where up to six people stand around the one in the middle, in per cent, by how many they are. */
const places: [x: number, y: number][][] = [
  [],
  [[81, 50]],
  [
    [16, 50],
    [84, 50],
  ],
  [
    [17, 29],
    [83, 29],
    [50, 85],
  ],
  [
    [17, 26],
    [83, 26],
    [17, 75],
    [83, 75],
  ],
  [
    [16, 28],
    [50, 15],
    [84, 28],
    [76, 79],
    [24, 79],
  ],
  [
    [16, 29],
    [50, 15],
    [84, 29],
    [84, 72],
    [50, 85],
    [16, 72],
  ],
];

export function placesAround(count: number): { centre: Point; around: Point[] } {
  const around = (places[count] ?? []).map(([x, y]) => ({ x, y }));
  return { centre: { x: count === 1 ? 22 : 50, y: 50 }, around };
}

/** Names are found whatever the width and case of their letters. */
export const textKey = (text: string): string => text.trim().normalize("NFKC").toLocaleLowerCase();
