import type { Library } from "../contract/library";
import type { ChangedPart, PageContext, Patch, Writes } from "../kit/page-context";
import { inTurn } from "./in-turn";

export function createWrites(db: Pick<Library, "settings">, save: Save): Writes {
  const now: Writes = {
    turn: task => task(now),
    insert: (list, item, isSame) => insert(save, list, item, isSame),
    remove: (list, item) => remove(save, list, item),
    change: (target, patch) => change(save, target, patch),
    setSetting: (name, value) => change(save, db.settings, { [name]: value }),
    saveOrUndo: (undo, ...changed) => saveOrUndo(save, undo, changed),
  };
  const turn: Writes["turn"] = task => inTurn(db, () => task(now));
  return {
    turn,
    insert: (list, item, isSame) => turn(() => now.insert(list, item, isSame)),
    remove: (list, item) => turn(() => now.remove(list, item)),
    change: (target, patch) => turn(() => now.change(target, patch)),
    setSetting: (name, value) => turn(() => now.setSetting(name, value)),
    saveOrUndo: (undo, ...changed) => turn(() => now.saveOrUndo(undo, ...changed)),
  };
}

/** Takes the record or list that has changed, and the members concerned. */
type Save = PageContext["save"];

async function insert<Item>(save: Save, list: Item[], item: Item, isSame?: (entry: Item) => boolean): Promise<Item> {
  const known = isSame && list.find(isSame);
  if (known !== undefined) return known;
  list.push(item);
  try {
    await save(list, "length");
  } catch (error) {
    const place = list.indexOf(item);
    if (place >= 0) list.splice(place, 1);
    throw error;
  }
  return item;
}

async function remove<Item>(save: Save, list: Item[], item: Item): Promise<void> {
  const place = list.indexOf(item);
  if (place < 0) return;
  list.splice(place, 1);
  try {
    await save(list, "length");
  } catch (error) {
    list.splice(place, 0, item);
    throw error;
  }
}

async function change<Target extends object>(save: Save, target: Target, given: Patch<Target>): Promise<void> {
  const patch = typeof given === "function" ? given(target) : { ...given };
  const names = Object.keys(patch) as (keyof Target)[];
  const before = names.map(name => (Object.hasOwn(target, name) ? { value: target[name] } : undefined));
  for (const name of names) assign(target, name, patch[name]);
  const lists = names.map(name => listIn(patch[name])?.slice());
  try {
    await save(target, ...names.map(String));
  } catch (error) {
    names.forEach((name, index) => {
      // Somebody who doesn't go through this chain may have put another value there, or more into the list.
      const isUntouched = target[name] === patch[name] && isSameList(listIn(patch[name]), lists[index]);
      if (isUntouched) assign(target, name, before[index]?.value);
    });
    throw error;
  }
}

async function saveOrUndo(save: Save, undo: () => void, changed: ChangedPart[]): Promise<void> {
  try {
    // Asked for in one moment, they go out in one write.
    await Promise.all(changed.map(part => save(...part)));
  } catch (error) {
    undo();
    throw error;
  }
}

function assign<Target extends object>(target: Target, name: keyof Target, value: Target[keyof Target] | undefined) {
  if (value === undefined) delete target[name];
  else target[name] = value;
}

const listIn = (value: unknown): unknown[] | undefined => (Array.isArray(value) ? value : undefined);

const isSameList = (list: unknown[] = [], copy: unknown[] = []): boolean =>
  list.length === copy.length && list.every((entry, index) => entry === copy[index]);
