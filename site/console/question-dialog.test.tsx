// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { createScreen, later } from "../controls/rendering";
import { change } from "../controls/store";
import { AdminContext, createAdminData } from "./admin-data";
import { QuestionDialog } from "./question-dialog";

test("a question holds its window, stays until its answer has arrived, and then goes without waiting for the lists", async () => {
  const admin = createAdminData();
  const never = () => later<void>().promise;
  admin.cards.add({ reload: never, refresh: never });
  const tries = [later<string>(), later<string>()];
  let sent = 0;
  const screen = createScreen();
  await screen.draw(
    <AdminContext value={admin}>
      <QuestionDialog />
    </AdminContext>,
  );
  const send = () => tries[sent++]?.promise ?? Promise.resolve();
  await screen.after(() => change(admin, { asked: { title: "理由？", name: "work", text: "太短", send } }));
  const leave = () => document.querySelector("dialog")?.dispatchEvent(new Event("cancel", { cancelable: true }));
  await screen.write("太短，也没有结尾");
  expect(document.querySelector("dialog")?.matches("[data-unsaved]")).toBe(true);
  await screen.press("确定");
  await screen.after(leave);
  await screen.after(() => tries[0]?.fail(new Error("稍后再试。")));
  expect(screen.text()).toContain("稍后再试。");
  await screen.press("确定");
  await screen.write("太短，也没有结尾。");
  await screen.after(() => tries[1]?.come("已驳回"));
  expect(admin.unsent.state.work).toBe("太短，也没有结尾。");
  expect([document.querySelector("dialog"), admin.state.info]).toEqual([null, "已驳回"]);
});
