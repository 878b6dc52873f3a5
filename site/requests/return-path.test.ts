import { expect, test } from "vitest";
import { returnPathFromQuery, safeHomeReturnPath, safeReturnPath, signInPath } from "./return-path";

test.each([
  ["/studio/5?a=1#b", "/studio/5?a=1#b"],
  ["/play/../admin", "/admin"],
  ["/?ranking=daily", "/?ranking=daily"],
  ["/play/雾港", `/play/${encodeURIComponent("雾港")}`],
  ["//evil.example/play", "/"],
  ["/play/..//evil.example", "/"],
  ["/\\evil.example", "/"],
  ["/play/a b", "/"],
  ["/play/\t/evil.example", "/"],
  ["https://evil.example/play/7", "/"],
  ["javascript:alert(1)", "/"],
  ["/auth?returnTo=/play/7", "/"],
  ["/playground", "/"],
  [`/play/${"a".repeat(1995)}`, "/"],
  [7, "/"],
  [null, "/"],
])("%j leads back to %s", (path, safe) => {
  expect(safeReturnPath(path)).toBe(safe);
});

test.each([
  ["/?ranking=weekly#top", "/?ranking=weekly#top"],
  ["/", "/"],
  ["//evil.example", "/"],
  ["/user", "/"],
  ["/?a\nb", "/"],
  [undefined, "/"],
])("%j leads home to %s", (path, safe) => {
  expect(safeHomeReturnPath(path)).toBe(safe);
});

test("the sign-in leads back to the page that asked for it", () => {
  expect(signInPath("/play/7?q=灯")).toBe(
    `/auth?mode=login&returnTo=${encodeURIComponent(`/play/7?q=${encodeURIComponent("灯")}`)}`,
  );
  expect(signInPath("//evil.example")).toBe("/auth?mode=login&returnTo=%2F");
  expect(returnPathFromQuery("?returnTo=%2Fplay%2F7", "/user")).toBe("/play/7");
  expect(returnPathFromQuery("?returnTo=", "/user")).toBe("/");
  expect(returnPathFromQuery("?mode=login", "/user")).toBe("/user");
});
