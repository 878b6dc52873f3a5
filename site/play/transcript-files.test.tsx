// @vitest-environment happy-dom
import { MemoryRouter } from "react-router";
import { expect, test } from "vitest";
import type { TranscriptPreview } from "../../contract/play";
import { createScreen } from "../controls/rendering";
import { Import } from "./transcript-files";

const report: TranscriptPreview = { count: 1, partial: 0, warnings: [], first: { query: "上船", answer: "开了。" } };

test("a chosen transcript and its name are there again after a look at other settings, until it is a conversation", async () => {
  const screen = createScreen();
  const made: string[] = [];
  const page = (
    <MemoryRouter>
      <Import
        keptAs="transcript"
        preview={async () => report}
        create={async ({ name }) => {
          made.push(name);
          return made.length > 1;
        }}
      />
    </MemoryRouter>
  );
  const field = () => document.querySelector<HTMLInputElement>("input:not([type=file])");
  const lookElsewhere = async () => {
    await screen.draw(null);
    await screen.draw(page);
    await screen.after(() => new Promise(done => setTimeout(done, 20)));
  };
  await screen.draw(page);
  const picker = document.querySelector("input");
  Object.defineProperty(picker, "files", { value: [new File(["[USER]:"], "旅行.txt")] });
  await screen.after(() => picker?.dispatchEvent(new Event("change", { bubbles: true })));
  await lookElsewhere();
  expect(field()?.value).toBe("旅行");
  await screen.press("导入为新会话");
  expect(field()?.value).toBe("旅行");
  await screen.press("导入为新会话");
  await lookElsewhere();
  expect([made, field()]).toEqual([["旅行", "旅行"], null]);
});
