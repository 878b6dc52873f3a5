import { expect, test } from "vitest";
import type { Settings } from "../contract/library";
import { createWrites } from "./writes";

const settings = () => ({ shelf: "old" }) as unknown as Settings;

test("takes back what couldn't be saved, unless somebody else has changed it since", async () => {
  const db = { settings: settings() };
  const saves: ((error?: Error) => void)[] = [];
  const writes = createWrites(
    db,
    () => new Promise((done, failed) => saves.push(error => (error ? failed(error) : done()))),
  );
  const list = ["a"];
  const results = [
    writes.insert(list, "b"),
    writes.remove(list, "a"),
    writes.change(db.settings, { shelf: "new", added: 1 }),
    writes.setSetting("shelf", "newer"),
  ].map(result => result.catch((error: Error) => error.message));
  const fail = async () => {
    await expect.poll(() => saves.length).toBe(1);
    saves.pop()?.(new Error("voll"));
  };
  await fail();
  expect(await results[0]).toBe("voll");
  await fail();
  await results[1];
  expect(list).toEqual(["a"]);
  await fail();
  await results[2];
  expect(db.settings).not.toHaveProperty("added");
  await expect.poll(() => saves.length).toBe(1);
  db.settings.shelf = "typed meanwhile";
  await fail();
  await results[3];
  expect(db.settings).toEqual({ shelf: "typed meanwhile" });
});

test("keeps a list that somebody has added to while it couldn't be saved", async () => {
  const save = { turns: ["一"] };
  const writes = createWrites({ settings: settings() }, async () => {
    save.turns.push("三");
    throw new Error("voll");
  });
  await expect(writes.change(save, { turns: ["一", "二"] })).rejects.toThrow("voll");
  expect(save.turns).toEqual(["一", "二", "三"]);
});

test("a turn sees what the one before has left, and writes within itself", async () => {
  const db = { settings: settings() };
  const writes = createWrites(db, () => new Promise(done => setTimeout(done, 1)));
  const list: { id: number }[] = [];
  const add = () =>
    writes.turn(async writes => {
      const id = list.length;
      await writes.insert(list, { id });
      await writes.turn(writes => writes.setSetting("last", id));
    });
  await Promise.all([add(), add(), add(), writes.insert(list, { id: 1 }, entry => entry.id === 1)]);
  expect(list.map(({ id }) => id)).toEqual([0, 1, 2]);
  expect(db.settings.last).toBe(2);
});

test("a patch that can't be made refuses before anything has changed", async () => {
  const db = { settings: settings() };
  const writes = createWrites(db, async () => {});
  const refused = writes.change(db.settings, () => {
    throw new Error("nein");
  });
  await expect(refused).rejects.toThrow("nein");
  expect(db.settings.shelf).toBe("old");
});
