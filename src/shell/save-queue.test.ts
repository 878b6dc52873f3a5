import { expect, test, vi } from "vitest";
import { createSaveQueue } from "./save-queue";

/** A queue whose writes end when the test says so. */
function queue() {
  const writes: { done(): void; failed(error: Error): void }[] = [];
  const notices: unknown[] = [];
  const { save, lock, unlock } = createSaveQueue(
    () => new Promise<void>((done, failed) => writes.push({ done, failed })),
    error => notices.push(error),
  );
  const settle = () => new Promise(done => setTimeout(done));
  return { save, lock, unlock, writes, notices, settle };
}

test("changes made during a write go out together in one more write", async () => {
  const { save, writes, settle } = queue();
  const first = save();
  await settle();
  const later = [save(), save(), save()];
  writes[0]?.done();
  await first;
  await settle();
  expect(writes).toHaveLength(2);
  writes[1]?.done();
  await Promise.all(later);
  await settle();
  expect(writes).toHaveLength(2);
});

test("a failure reaches only those whose change the failed write held", async () => {
  const { save, writes, notices, settle } = queue();
  const stored = save();
  await settle();
  const lost = save();
  writes[0]?.done();
  await stored;
  await settle();
  const next = save();
  writes[1]?.failed(new Error("磁盘已满"));
  await expect(lost).rejects.toThrow("磁盘已满");
  await settle();
  writes[2]?.done();
  await next;
  expect(notices).toHaveLength(1);
});

test("what couldn't be stored is tried again after a while, and nobody is told once more", async () => {
  vi.useFakeTimers();
  try {
    const { save, writes, notices } = queue();
    const lost = save();
    lost.catch(() => {});
    for (const at of [0, 1]) {
      await vi.advanceTimersByTimeAsync(5000);
      writes[at]?.failed(new Error("磁盘已满"));
      await vi.advanceTimersByTimeAsync(1);
    }
    await vi.advanceTimersByTimeAsync(5000);
    writes[2]?.done();
    await vi.advanceTimersByTimeAsync(20_000);
    expect([writes.length, notices.length]).toEqual([3, 1]);
  } finally {
    vi.useRealTimers();
  }
});

test("a locked queue ends what it has begun and writes nothing more", async () => {
  const { save, lock, unlock, writes, settle } = queue();
  const stored = save();
  await settle();
  let isLocked = false;
  const locked = lock().then(() => (isLocked = true));
  await expect(save()).rejects.toThrow("正在恢复资料库。");
  await settle();
  expect(isLocked).toBe(false);
  writes[0]?.done();
  await Promise.all([stored, locked]);
  expect(writes).toHaveLength(1);
  unlock();
  void save();
  await settle();
  expect(writes).toHaveLength(2);
});

test("a write is told what has changed, unless somebody can't say or the last one failed", async () => {
  const told: unknown[] = [];
  const [turns, settings] = [[], {}];
  const { save } = createSaveQueue(
    async touched => {
      told.push(touched && [...touched].map(([part, names]) => [part, names && [...names]]));
      if (told.length === 3) throw new Error("磁盘已满");
    },
    () => {},
  );
  await Promise.all([save(settings, "muted"), save(turns), save(settings, "routes", "usage")]);
  await Promise.all([save(settings), save(settings, "muted")]);
  await save(turns).catch(() => {});
  await save(turns);
  await Promise.all([save(turns), save()]);
  expect(told).toEqual([
    [
      [settings, ["muted", "routes", "usage"]],
      [turns, null],
    ],
    [[settings, null]],
    [[turns, null]],
    undefined,
    undefined,
  ]);
});
