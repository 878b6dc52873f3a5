// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { toast } from "./dialogs";

test("a notice that comes again stands there once, whatever the page speaks", () => {
  document.body.innerHTML = '<div id="notices"></div>';
  const notices = document.getElementById("notices") as HTMLElement;
  toast("检查点已保存");
  (notices.firstChild as HTMLElement).textContent = "Checkpoint saved";
  toast("检查点已保存");
  expect(notices.textContent).toBe("检查点已保存");
});
