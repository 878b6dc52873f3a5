import { compactJson } from "../../contract/compact-json";
import type { Library } from "../../contract/library";
import { lists } from "../../contract/library-changes";
import { isReference, REFERENCE } from "../../contract/long-texts";
import type { Database } from "./storage-database";
import { textIn } from "./storage-texts";

const fields = ["books", "saves", "bonds", "drafts", "office", "settings"] as const;
type Field = (typeof fields)[number];

/** A part of the library by the number of its row, or a long text by its name. */
type Reference = number | string;

interface Row {
  json: string;
  references: Reference[];
}

/**
 * The library and the rows in which it stands: one for each section, and in their texts references to others. Every
 * element of a list has a row of its own, and so has every turn of a save. The library is never changed in place, and
 * what the next one still has of it keeps its row.
 */
export interface StoredLibrary {
  /** With references in place of long texts; null before the first save. */
  library: Library | null;
  /** The sections of it that the database has in this form. */
  written: Partial<Library>;
  /** The number of each part's row. */
  parts: WeakMap<object, number>;
  references: Map<Field | number, Reference[]>;
  /** How many times rows refer to each part and to each long text. */
  uses: Map<Reference, number>;
  lastNumber: number;
}

/** What another library changes in the database. */
interface RowChanges {
  library: Library;
  sections: Map<Field, Row>;
  added: Map<object, { number: number; row: Row }>;
  removed: number[];
  uses: Map<Reference, number>;
}

/** No text of a library with references begins like this. */
const PART = `${REFERENCE}#`;
/** In a damaged row a long text may have any name. Others that begin like a reference have a mark behind it. */
const REFERENCES = new RegExp(`(?<!\\\\)"${REFERENCE}(?:#(\\d+)|([^=#"][^"]*))"(?!:)`, "g");

/** In characters. What stands in a longer text gets rows of its own, so that a small change never writes much. */
const LONGEST_ROW = 100_000;
/** A shorter text isn't worth a row. */
const SHORTEST_ROW = 200;

/** `fold` makes a library with references of one whose rows are so old that they have none. */
export function readRows(database: Database, fold?: (library: Library) => Library): StoredLibrary {
  const stored: StoredLibrary = {
    library: null,
    written: {},
    lastNumber: 0,
    parts: new WeakMap(),
    references: new Map(),
    uses: new Map(),
  };
  const sections = database.prepare("SELECT k, v FROM entries").all();
  if (sections.length === 0) {
    // A new library would write over what is left of the old one, and fail.
    if (database.prepare("SELECT id FROM parts").get()) throw new Error("The parts have lost their sections.");
    return stored;
  }
  const read = fold ? (_field: Field, json: string) => JSON.parse(json) : sectionReader(database, stored);
  const library = Object.fromEntries(sections.map(({ k, v }) => [k, read(k, v)])) as unknown as Library;
  return fold ? { ...stored, library: fold(library) } : { ...stored, library, written: library };
}

function sectionReader(database: Database, stored: StoredLibrary): (field: Field, json: string) => object {
  const parts = new Map<number, object>();
  const select = database.prepare("SELECT CAST(v AS BLOB) AS bytes FROM parts WHERE id = ?");

  const readRow = (key: Field | number, json: string): object => {
    const references = referencesIn(json);
    stored.references.set(key, references);
    for (const reference of references) stored.uses.set(reference, (stored.uses.get(reference) ?? 0) + 1);
    const value = JSON.parse(json);
    if (references.some(reference => typeof reference === "number")) fillIn(value, findPart);
    return value;
  };
  const findPart = (number: number): object => parts.get(number) ?? readPart(number, textIn(select.get(number)?.bytes));
  const readPart = (number: number, json: string): object => {
    const part = readRow(number, json);
    parts.set(number, part);
    stored.parts.set(part, number);
    return part;
  };
  // A part refers to earlier ones, so that each text can be let go once it is parsed.
  for (const [number, json] of partsIn(database)) {
    if (!parts.has(number)) readPart(number, json);
    stored.lastNumber = number;
  }
  return readRow;
}

/** The texts of all parts by their numbers. Asked for one by one, they take half as long again. */
function* partsIn(database: Database): Generator<[number, string]> {
  const select = database.prepare(`
    SELECT MAX(id) AS last, GROUP_CONCAT(id) AS numbers, CAST(GROUP_CONCAT(v, CHAR(10)) AS BLOB) AS bytes
    FROM (SELECT id, v FROM parts WHERE id > ? ORDER BY id LIMIT 16)`);
  let last = 0;
  // A damaged number may be lower than those before it: it must not lead back to them for ever.
  for (let some = select.get(last); some.last > last; some = select.get(last)) {
    last = some.last;
    // In JSON a line break is escaped.
    const texts = textIn(some.bytes).split("\n");
    for (const [at, number] of some.numbers.split(",").entries()) yield [Number(number), texts[at] ?? ""];
  }
}

/** Puts the parts in place of the references to them. */
function fillIn(value: object, readPart: (number: number) => object): void {
  const owner = value as Record<string, unknown>;
  for (const key in owner) {
    const member = owner[key];
    if (typeof member === "string" && member.startsWith(PART)) owner[key] = readPart(Number(member.slice(PART.length)));
    else if (isObject(member)) fillIn(member, readPart);
  }
}

/** Finds out what has to be written when another library takes the place of the stored one. */
export function compareRows(stored: StoredLibrary, library: Library): RowChanges {
  const added: RowChanges["added"] = new Map();
  let { lastNumber } = stored;
  /** Whatever stands in these lists gets a row. */
  const open = new Set<unknown>([...lists.map(list => library[list]), ...library.saves.map(save => save.turns)]);

  const findReference = (value: object): Row | undefined => {
    const stays = stored.parts.get(value);
    const number = stays && stored.references.has(stays) ? stays : added.get(value)?.number;
    return number ? referenceTo(number) : undefined;
  };
  const addPart = (value: object, row: Row): Row => {
    added.set(value, { number: ++lastNumber, row });
    return referenceTo(lastNumber);
  };
  const rowOf = (value: unknown): Row => {
    if (!isObject(value)) return { json: compactJson(value), references: namesIn(value) };
    const members: unknown[] = Object.values(value);
    const rows = members.map(member => (isObject(member) && findReference(member)) || rowOf(member));
    const setApart = (shortest: number) =>
      rows.forEach((row, at) => {
        const isApart = row.json.startsWith('"');
        if (isObject(members[at]) && !isApart && row.json.length >= shortest) rows[at] = addPart(members[at], row);
      });
    if (open.has(value)) setApart(0);
    const row = joined(value, rows);
    if (row.json.length <= LONGEST_ROW) return row;
    setApart(SHORTEST_ROW);
    return joined(value, rows);
  };

  // A save's own copy of its book stays as it is while the save grows, and so do its turns while a reply is written.
  for (const save of library.saves)
    if (!findReference(save))
      for (const part of [save.book, save.turns]) if (!findReference(part)) addPart(part, rowOf(part));
  const changed = fields.filter(field => library[field] !== stored.written[field]);
  const sections = new Map(changed.map(field => [field, rowOf(library[field])]));
  return { library, sections, added, ...countUses(stored, sections, added) };
}

function countUses(
  stored: StoredLibrary,
  sections: RowChanges["sections"],
  added: RowChanges["added"],
): Pick<RowChanges, "uses" | "removed"> {
  const uses: RowChanges["uses"] = new Map();
  const removed: number[] = [];
  const count = (reference: Reference, more: 1 | -1): number => {
    const number = (uses.get(reference) ?? stored.uses.get(reference) ?? 0) + more;
    uses.set(reference, number);
    return number;
  };
  const release = (key: Field | number): void => {
    for (const reference of stored.references.get(key) ?? [])
      if (count(reference, -1) === 0 && typeof reference === "number") {
        removed.push(reference);
        release(reference);
      }
  };
  // The new rows come first: what they have taken over from the old ones stays.
  for (const row of [...sections.values(), ...Array.from(added.values(), part => part.row)])
    for (const reference of row.references) count(reference, 1);
  for (const field of sections.keys()) release(field);
  return { uses, removed };
}

/** Within a transaction. */
export function writeRows(database: Database, { sections, added, removed }: RowChanges): void {
  const putSection = database.prepare("INSERT OR REPLACE INTO entries (k, v) VALUES (?, ?)");
  const putPart = database.prepare("INSERT INTO parts (id, v) VALUES (?, ?)");
  const dropPart = database.prepare("DELETE FROM parts WHERE id = ?");
  for (const [field, { json }] of sections) putSection.run(field, json);
  for (const { number, row } of added.values()) putPart.run(number, row.json);
  for (const number of removed) dropPart.run(number);
}

/** The transaction has succeeded. */
export function acceptRows(stored: StoredLibrary, { library, sections, added, removed, uses }: RowChanges): void {
  stored.library = stored.written = library;
  for (const [field, { references }] of sections) stored.references.set(field, references);
  for (const [part, { number, row }] of added) {
    stored.parts.set(part, number);
    stored.references.set(number, row.references);
    stored.lastNumber = number;
  }
  for (const number of removed) stored.references.delete(number);
  for (const [reference, number] of uses) {
    if (number > 0) stored.uses.set(reference, number);
    else stored.uses.delete(reference);
  }
}

const isObject = (value: unknown): value is object => typeof value === "object" && value !== null;

const referenceTo = (number: number): Row => ({ json: `"${PART}${number}"`, references: [number] });

/** The long text that a value refers to, if it does. */
const namesIn = (value: unknown): string[] =>
  typeof value === "string" && isReference(value) ? [value.slice(REFERENCE.length)] : noNames;
const noNames: string[] = [];

/** A piece of a text would keep the whole text in memory. */
const referencesIn = (json: string): Reference[] =>
  Array.from(json.matchAll(REFERENCES), ([, number, name = ""]) =>
    number ? Number(number) : Buffer.from(name).toString(),
  );

/** The row of a list or record, made of those of its members. */
function joined(value: object, members: Row[]): Row {
  const references: Reference[] = [];
  for (const member of members) for (const reference of member.references) references.push(reference);
  const texts = members.map(member => member.json);
  if (Array.isArray(value)) return { json: `[${texts.join()}]`, references };
  const named = Object.keys(value).map((name, at) => `${compactJson(name)}:${texts[at]}`);
  return { json: `{${named.join()}}`, references };
}
