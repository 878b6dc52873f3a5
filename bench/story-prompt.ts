import type { Book, Save, Turn } from "../contract/library";
import { smallBook, smallSave } from "../story/fixtures";
import { relationshipGraph } from "../story/replica-relationships";
import { storyMessages } from "../story/world-engine";
import { type Figure, median, timeMs } from "./figure";

/**
 * How long a long story takes to ask for its next turn: 2,000 turns in which people meet, 200 lore entries,
 * and the relationship graph that is drawn beside it. The bare figure is what writing the same turns as JSON takes.
 */
export async function benchStoryPrompt(): Promise<Figure[]> {
  const figures = [];
  for (const [kind, siteConfig] of [
    ["native", undefined],
    ["site-configured", { world_book: loreRows(), memory_limit: 100 }],
  ] as const) {
    const save = longSave({ siteConfig });
    const bare = medianMs(() => JSON.stringify(save.turns));
    const ask = () => {
      storyMessages(save, "我走向灯塔，问闻舟昨夜是谁点的灯。", { memory: 100 });
      relationshipGraph(save, (_, turn) => turn.id);
    };
    figures.push({ name: `first prompt of 2,000 turns, ${kind}`, unit: "ms", ours: timeMs(ask), bare });
    const next = medianMs(() => {
      save.turns.push(turnAt(save.turns.length));
      ask();
    });
    figures.push({ name: `next prompt of 2,000 turns, ${kind}`, unit: "ms", ours: next, bare });
  }
  return figures;
}

function longSave(changes: Partial<Book>): Save {
  const book = smallBook({
    characters: names.map(name => ({ id: name, name })),
    worldEntries: loreRows().map(({ name, content, keywords }) => ({ id: name, name, text: content, keywords })),
    ...changes,
  });
  const turns = Array.from({ length: 2000 }, (_, index) => turnAt(index));
  return smallSave(turns, { book });
}

const names = ["闻舟", "林苇", "顾潮生", "沈砚", "陆听澜", "许照", "江月白", "温如晦"];

const loreRows = () =>
  Array.from({ length: 200 }, (_, index) => ({
    name: `条目${index}`,
    content: `第${index}号航标的来历。`.repeat(12),
    keywords: [`航标${index}`, `灯塔${index}`, `旧港${index}`],
    scan_depth: 1 + (index % 100),
    trigger_scope: "all",
  }));

function turnAt(index: number): Turn {
  const [first, second] = [names[index % names.length], names[(index * 3 + 1) % names.length]];
  const sentences = [
    `次日清晨，${first}在码头救下${second}。`,
    `海面上的雾一直没有散，航标${index % 500}的灯光时明时暗，缆绳在木桩上磨出细响。`,
    `${second}把一封潮湿的信递给你，信封上只写着一个日期。`,
    `你问起那盏灯，他没有回答，只看着远处的防波堤。`,
  ];
  return {
    id: `turn-${index}`,
    nodeId: "quay",
    title: "码头",
    action: index ? `我沿着防波堤走到第${index}根木桩旁边。` : "",
    text: Array(4).fill(sentences.join("")).join("\n"),
    flags: { ticket: true, day: index },
    encounters: [],
    kind: index ? "model" : "story",
    createdAt: "2026-01-01T00:00:00.000Z",
  };
}

const medianMs = (work: () => unknown): number => median(Array.from({ length: 15 }, () => timeMs(work)));
