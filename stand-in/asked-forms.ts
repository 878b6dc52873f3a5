/** The answer to whoever wants a certain form instead of a story; undefined for everybody else. */
export function formFor(instructions: string, prompt: string): string | undefined {
  if (instructions.includes("你是办公调度员")) return JSON.stringify({ steps: sharedOut(JSON.parse(prompt)) });
  if (/引用格式.{0,3}\[S1:L\d\]/.test(instructions)) return report(prompt);
  return planFor(prompt) ?? worldFor(instructions);
}

/** Each bot gets what it is there for. */
const sharedOut = ({ roles }: { roles: { id: string; role: string }[] }) =>
  roles.map(({ id, role }) => ({ botId: id, instruction: role }));

/** What office work hands in: the first lines of its materials, each with its citation. */
function report(prompt: string): string {
  const lines = Array.from(prompt.matchAll(/(\[S\d+:L\d+\]) ([^\\"]+)/g), ([, place, line]) => `- ${line} ${place}`);
  if (lines.length === 0)
    return "没有附材料，先列一个框架：\n\n1. 现状：发生了什么，影响到谁。\n2. 建议：先做哪一步，为什么。\n3. 负责人和期限：待确认。";
  return `## 材料要点\n\n${lines.slice(0, 6).join("\n")}\n\n## 下一步\n\n- 照上面的出处核对一遍，再发给读者。\n- 负责人和期限：待确认。`;
}

/** Somebody plans a novel. */
function planFor(prompt: string): string | undefined {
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

/** An author wants help with a work: the fields that the instructions name. */
function worldFor(instructions: string): string | undefined {
  if (!/互动作品.*JSON 对象/s.test(instructions)) return undefined;
  const wanted = Object.fromEntries(
    Object.entries(world).filter(([field]) => new RegExp(`${field.replace("_html", "")}[（、。]`).test(instructions)),
  );
  const isTalk = instructions.includes("reply 是回复");
  return JSON.stringify(isTalk ? { reply: "照你说的写了一版，合适就填进去。", update: wanted } : wanted);
}

const world = {
  name: "退信会回家",
  summary: "旧邮局里，退回来的信会在雨夜自己走到寄信人手里。",
  description: "你是夜班分拣员。今晚第七个格子里多了一封没有邮票的信，收信人写着你的名字。",
  pre_prompt:
    "故事发生在临河的旧邮局。玩家是夜班分拣员，老局长知道退信为什么会回来，却不肯说。叙事克制，每次二百字左右，结尾留一个小小的疑问。",
  opening: "雨打在铁皮檐上。第七个格子里多了一封信，信封是干的。",
  suggested: ["拆开信", "去问老局长", "把信放回格子", "看看窗外是谁"],
  world: [
    { name: "老局长", keywords: ["局长"], content: "六十八岁，每晚十一点给墙上的钟上弦。他从不写回信地址。" },
    { name: "第七格", keywords: ["格子"], content: "只在雨夜出现信件。别在这里留灯。" },
  ],
  pre_text: "回复不超过二百字。",
  post_text: "保持克制的语气，不替玩家作决定。",
  form_html: '<form><label>怎么称呼你 <input name="name"></label><button>进入邮局</button></form>',
};
