import { expect, test, vi } from "vitest";
import { watchDialogs } from "./open-dialogs";
import type { Desktop, FileQuestion } from "./platform/types";

/** Each question opens a dialog, in which the test chooses. */
function openDesk() {
  const dialogs: { isGone(): boolean; choose(path: string): void }[] = [];
  const askForPath: Desktop["askForPath"] = (_question, signal) =>
    new Promise((choose, fail) => {
      signal?.addEventListener("abort", () => fail(new Error("gone")));
      dialogs.push({ isGone: () => !!signal?.aborted, choose });
    });
  return { dialogs, ...watchDialogs({ askForPath } as Desktop, { ask: async () => 0 }) };
}

const question: FileQuestion = { kind: "save", name: "备份.ltbackup" };

test("a dialog that is slow to appear opens once, however often it is asked for", async () => {
  const { desktop, dialogs, mayClose } = openDesk();
  const first = desktop.askForPath(question);
  expect(await desktop.askForPath({ ...question })).toBeNull();
  dialogs[0]?.choose("/备份.ltbackup");
  expect(await first).toBe("/备份.ltbackup");
  expect(await mayClose()).toBe(true);
  void desktop.askForPath(question);
  expect(dialogs).toHaveLength(2);
});

test("a dialog that is hidden behind a window comes again for who asks anew, and for who doesn't close the window", async () => {
  const { desktop, dialogs, mayClose } = openDesk();
  const forgotten = desktop.askForPath(question);
  const now = performance.now();
  const clock = vi.spyOn(performance, "now").mockReturnValue(now + 60_000);
  const wanted = desktop.askForPath(question);
  clock.mockRestore();
  expect([await forgotten, dialogs.map(dialog => dialog.isGone())]).toEqual([null, [true, false]]);
  expect(await mayClose()).toBe(false);
  await expect.poll(() => dialogs.map(dialog => dialog.isGone())).toEqual([true, true, false]);
  dialogs[2]?.choose("/备份.ltbackup");
  expect([await wanted, await mayClose()]).toEqual(["/备份.ltbackup", true]);
});
