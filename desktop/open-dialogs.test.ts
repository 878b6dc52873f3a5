import { expect, test } from "vitest";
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

test("a dialog belongs to who has asked for it last", async () => {
  const { desktop, dialogs, mayClose } = openDesk();
  const earlier = desktop.askForPath(question);
  const last = desktop.askForPath({ ...question });
  expect([await earlier, dialogs.map(dialog => dialog.isGone())]).toEqual([null, [true, false]]);
  dialogs[1]?.choose("/备份.ltbackup");
  expect([await last, await mayClose()]).toEqual(["/备份.ltbackup", true]);
});

test("a dialog that is hidden behind a window comes again for who doesn't close the window", async () => {
  const { desktop, dialogs, mayClose } = openDesk();
  const forgotten = desktop.askForPath(question);
  expect(await mayClose()).toBe(false);
  await expect.poll(() => dialogs.map(dialog => dialog.isGone())).toEqual([true, false]);
  dialogs[1]?.choose("/备份.ltbackup");
  expect([await forgotten, await mayClose()]).toEqual(["/备份.ltbackup", true]);
});
