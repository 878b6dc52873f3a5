// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { createScreen } from "../controls/rendering";
import { IpDialog } from "./ip-dialog";

test("the page scrolls again once it is left with two dialogs open", async () => {
  const screen = createScreen();
  const dialog = (title: string) => (
    <IpDialog key={title} title={title} onClose={() => {}}>
      {title}
    </IpDialog>
  );
  await screen.draw([dialog("预览")]);
  await screen.draw([dialog("预览"), dialog("费用")]);
  expect(document.body.style.overflow).toBe("hidden");
  await screen.draw(null);
  expect(document.body.style.overflow).toBe("");
});
