import { expect, test } from "vitest";
import { watchDialogs } from "./open-dialogs";
import type { Desktop, FileQuestion } from "./platform/types";

test("a dialog that is slow to appear opens once, however often it is asked for", async () => {
  const asked: FileQuestion[] = [];
  let choose = (_path: string) => {};
  const askForPath = (question: FileQuestion) => {
    asked.push(question);
    return new Promise<string>(resolve => {
      choose = resolve;
    });
  };
  const { desktop, mayClose } = watchDialogs({ askForPath } as Desktop, { ask: async () => 0 });
  const question: FileQuestion = { kind: "save", name: "备份.ltbackup" };
  const first = desktop.askForPath(question);
  expect(await desktop.askForPath({ ...question })).toBeNull();
  expect(await mayClose()).toBe(false);
  choose("/备份.ltbackup");
  expect(await first).toBe("/备份.ltbackup");
  expect(await mayClose()).toBe(true);
  void desktop.askForPath(question);
  expect(asked).toHaveLength(2);
});
