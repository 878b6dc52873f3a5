import { expect, test } from "vitest";
import { goStep, noteStep, type TextSteps } from "./text-steps";

/** What somebody writes, with a bar where their caret is then. What is pasted begins with a plus. */
const cases: [what: string, written: string[], back: string[]][] = [
  ["typed paragraphs", ["潮|", "潮起|", "潮起\n|", "潮起\n灯|", "潮起\n灯亮|"], ["潮起\n", ""]],
  ["a word in front of the same one", ["潮|", "+潮潮潮|", "潮潮起|潮"], ["潮潮潮", "潮", ""]],
  ["typed behind what was pasted", ["+潮起|", "潮起。|"], ["潮起", ""]],
  ["deleted to both sides", ["+一二三四|", "一二|四", "一|四", "一|", "一五|"], ["一", "一二三四", ""]],
  ["all deleted after it was typed", ["潮|", "潮起|", "|"], ["潮起", ""]],
  ["one half of a sign changed", ["+😀😁|", "|😁", "😀|😁"], ["😁", "😀😁", ""]],
];
for (const [what, written, back] of cases)
  test(`${what}: each step goes back and comes again`, () => {
    const steps: TextSteps = { done: [], undone: [] };
    let text = "";
    for (const line of written) {
      const [front = "", behind = ""] = line.replace("+", "").split("|");
      noteStep(steps, text, front + behind, front.length, !line.startsWith("+"));
      text = front + behind;
    }
    const go = (isForth: boolean) => {
      const texts: string[] = [];
      for (let step = goStep(steps, isForth, text); step; step = goStep(steps, isForth, text)) {
        text = step.text;
        texts.push(text);
      }
      return texts;
    };
    const last = text;
    expect(go(false)).toEqual(back);
    expect(go(true)).toEqual([...back.slice(0, -1).reverse(), last]);
  });
