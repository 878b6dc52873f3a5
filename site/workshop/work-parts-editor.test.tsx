// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { CreativeWork, WorkContent } from "../../contract/works";
import { createScreen } from "../controls/rendering";
import { LanguageProvider } from "../languages/use-language";
import { WorkPartsEditor } from "./work-parts-editor";

test("what a chapter is to tell moves and goes with it, and the moved chapter stays open", async () => {
  const work = {
    kind: "novel",
    content: {
      chapters: ["甲", "乙", "丙"].map(title => ({ title, text: title })),
      production: { chapter_briefs: { "0": "写甲", "1": "写乙", "2": "写丙" } },
    },
  } as unknown as CreativeWork;
  const screen = createScreen();
  const told: unknown[] = [];
  const onChange = ({ content }: { content: WorkContent }) =>
    told.push(content.chapters?.map(({ title }) => title).join(""), content.production?.chapter_briefs);
  await screen.draw(
    <LanguageProvider>
      <WorkPartsEditor
        work={work}
        onChange={onChange}
        selectedIndex={1}
        onSelect={index => told.push(index)}
        onGenerate={() => {}}
        capabilities={{}}
        busy={false}
        locked={false}
      />
    </LanguageProvider>,
  );
  await screen.press("↑");
  await screen.press("删除");
  expect(told).toEqual([
    "乙甲丙",
    { "0": "写乙", "1": "写甲", "2": "写丙" },
    0,
    "甲丙",
    { "0": "写甲", "1": "写丙" },
    1,
  ]);
});
