import { expect, test } from "vitest";
import type { BondMemory } from "../contract/library";
import { tellMemories } from "./bond-memory";

const scene = (text: string, fields: Partial<BondMemory> = {}): BondMemory => ({
  id: text,
  text,
  source: "存档回合",
  ...fields,
});

test("what the player wrote or corrected holds over what was told", () => {
  const told = tellMemories(
    [
      scene("他给你一只铜哨。"),
      { id: "a", text: "哨子是银的。", source: "手动补充" },
      scene("约在初四。", { corrected: true }),
    ],
    "闻舟",
    "",
    1000,
  );
  expect(told).toMatch(/他给你一只铜哨。\n对方确认过的事，与上文不同时以此为准：\n哨子是银的。\n约在初四。$/);
});

test("of a long story those scenes are told whole that are new or have to do with the question, the others in a line", () => {
  const scenes = Array.from({ length: 60 }, (_, at) =>
    scene(`第${at}夜，${at === 20 ? "他把哨子留给你" : "风很大"}。${"潮水涨了又退。".repeat(60)}第${at}夜完。`),
  );
  const tellingOf = (question: string) => tellMemories(scenes, "闻舟", question, 4800).split("\n").slice(1);
  const isWhole = (lines: string[], night: number) => lines.includes(scenes[night]?.text ?? "");
  const asked = tellingOf("那只哨子还在吗？");
  expect([isWhole(asked, 20), isWhole(asked, 59), isWhole(asked, 30)]).toEqual([true, true, false]);
  expect(isWhole(tellingOf("今天冷吗？"), 20)).toBe(false);
  expect(asked.some(line => line.startsWith("第45夜") && line.length < 100)).toBe(true);
  expect(asked.join("").length).toBeLessThan(7000);
});
