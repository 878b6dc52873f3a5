/** What the stand-in model service answers when it is asked to plan a novel: elsewhere it only tells stories. */
export function planFor(prompt: string): string | undefined {
  const [, task] = /^\{"任务":"(章节大纲|制作方案)"/.exec(prompt) ?? [];
  if (!task) return undefined;
  return JSON.stringify(task === "制作方案" ? plan : { outline });
}

const outline = [
  { title: "退潮以前", brief: "主角回到旧码头，发现每条船都少了一块船板。" },
  { title: "船匠的账本", brief: "账本上记着借走船板的人，最后一个名字是主角自己的。" },
  { title: "补船的夜晚", brief: "全镇的人带着木料来到海边，没有人说起那场风暴。" },
  { title: "潮水认得路", brief: "船下水了。主角留在岸上，第一次不觉得是被留下。" },
];

const plan = {
  summary: "先把后半部的走向定下来，再补写空着的章节，最后统一语气。",
  steps: [
    { title: "补全章节大纲", instruction: "从现有章节往后，再安排四章。", index: 0, action: "outline" },
    { title: "起草第一章", instruction: "从码头的清晨写起，人物少说话。", index: 0, action: "draft" },
    { title: "润色第一章", instruction: "删去重复的形容，留下声音和器物。", index: 0, action: "polish" },
  ],
};
