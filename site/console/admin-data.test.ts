// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { later } from "../controls/rendering";
import { createAdminData, perform } from "./admin-data";

test("what has been done is told beside what has failed meanwhile", async () => {
  const admin = createAdminData();
  const [ban, pass] = [later<string>(), later<string>()];
  const ends = [perform(admin, () => ban.promise), perform(admin, () => pass.promise)];
  ban.come("已封禁账号");
  await ends[0];
  pass.fail(new Error("稍后再试。"));
  await ends[1];
  expect(admin.state).toEqual({ info: "已封禁账号", error: "稍后再试。" });
});
