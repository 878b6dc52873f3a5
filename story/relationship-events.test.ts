import { expect, test } from "vitest";
import { extractRelationshipEvents, type Narrative, relationshipText } from "./relationship-events";

const cast = { characters: ["闻舟", "林苇", "Anna"], playerName: "阿澄" };
const read = (text: string, more: Narrative = {}) => extractRelationshipEvents({ ...cast, text, ...more });
const links = (text: string, more: Narrative = {}) =>
  read(text, more).map(({ source, target, label }) => `${source} ${label} ${target}`);

const cases: [text: string, events: string[]][] = [
  // who acts
  ["闻舟救下林苇。", ["闻舟 救下 林苇"]],
  ["林苇被闻舟救下。", ["闻舟 救下 林苇"]],
  ["闻舟把一件蓑衣递给你。", ["闻舟 递给 玩家"]],
  ["阿澄终于又见到了那位林苇。", ["玩家 见到 林苇"]],
  ["「闻舟」悄悄跟随着那位“林苇”。", ["闻舟 跟随 林苇"]],
  ["**闻舟**救下了**林苇**。", ["闻舟 救下 林苇"]],
  ["Anna rescued you.", ["Anna rescued 玩家"]],
  ["Susanna rescued you.", ["Susanna rescued 玩家"]],
  // words beside a stranger's name, or in its place
  ["周野没告诉你，闻舟刚认识你。", []],
  ["你扶起周野时，灯灭了。", ["玩家 扶起 周野"]],
  ["周老板救下你，又告诉林皇后。", ["周老板 救下 玩家"]],
  ["林皇后告诉你，张秀才救下了你。", ["林皇后 告诉 玩家", "张秀才 救下 玩家"]],
  ["周野一把扶起你。", ["周野 扶起 玩家"]],
  ["刘晚舟扶起你。你扶起陳守義。許多人救下你。", ["刘晚舟 扶起 玩家", "玩家 扶起 陳守義"]],
  ["他抬起头，郑重地告诉你，毕竟救了你。", []],
  ["他明显见过你，明显认出了你。司机告诉你要停船。你询问任务。", []],
  ["She helped you. Then Tom rescued you.", []],
  // roles, joint and directed actions
  ["闻舟是林苇的师父。", ["闻舟 师父 林苇"]],
  ["林苇的师父是闻舟。", ["闻舟 师父 林苇"]],
  ["你与闻舟一起同行。", ["玩家 同行 闻舟"]],
  ["你向闻舟道谢。", ["玩家 道谢 闻舟"]],
  // names outside the cast
  ["欧阳明救下你。", ["欧阳明 救下 玩家"]],
  ["在次日清晨陆远山救下你。", ["陆远山 救下 玩家"]],
  ["你遇见了周宁，周宁递给你一盏灯。", ["玩家 遇见 周宁", "周宁 递给 玩家"]],
  ["石门救下你。", []],
  ["你终于见到白礁。你见到石阶，又遇到顾客。你认出路标、方桌旁、石碑。", []],
  ["你遇见苏东坡。你遇见段小楼。", ["玩家 遇见 苏东坡", "玩家 遇见 段小楼"]],
  ["曹操救下你。", ["曹操 救下 玩家"]],
  ["白的人救下你。", []],
  // what didn't happen, or not to them
  ["闻舟在北堤救下林苇。", ["闻舟 救下 林苇"]],
  ["林苇曾在水文站向闻舟道谢。", ["林苇 道谢 闻舟"]],
  ["闻舟在船上看着水手救下林苇。", []],
  ["闻舟没有救下林苇。", []],
  ["如果闻舟救下林苇，船就会沉。", []],
  ["闻舟救下林苇了吗？", []],
  ["闻舟不认识林苇。", []],
  ["闻舟救下林苇的船。", []],
  ["You could have met Anna.", []],
  ["你救下阿澄。", []],
  // offers
  ["1. 你救下林苇。\n2、你攻击闻舟。", []],
  ["<button>你攻击闻舟。</button><option>你救下林苇。</option>", []],
  ["3.5米外，闻舟救下林苇。", ["闻舟 救下 林苇"]],
  // markup
  ["<p>灯灭了</p><p><b>闻舟</b>却救下了 <b>林苇</b>。</p>", ["闻舟 救下 林苇"]],
  [`${"雾".repeat(2001)}，闻舟救下林苇。`, []],
];
for (const [text, events] of cases) test(text.slice(0, 40), () => expect(links(text)).toEqual(events));

test("a name may hold words that would tell something else", () => {
  for (const name of ["李想", "林正", "霍将军", "向阳", "清和", "了尘"])
    for (const [text, event] of [
      [`${name}救下了你。`, `${name} 救下 玩家`],
      [`你遇见${name}。`, `玩家 遇见 ${name}`],
      [`${name}对你说了实话。`, `${name} 说 玩家`],
    ] as const)
      expect(links(text, { characters: [name] })).toEqual([event]);
  expect(links("闻舟终于安慰你。", { characters: ["闻舟", "安", "于"] })).toEqual(["闻舟 安慰 玩家"]);
});

test("evidence is the sentence, or the clause of a long one", () => {
  const [short] = read("次日清晨，闻舟救下林苇。闻舟救下林苇。");
  expect(short).toEqual({
    source: "闻舟",
    target: "林苇",
    label: "救下",
    evidence: "次日清晨，闻舟救下林苇。",
    storyTime: "次日清晨",
  });
  const [long] = read(`次日，午夜，闻舟救下林苇，${"雾".repeat(300)}，拂晓。`);
  expect(long).toMatchObject({ evidence: "闻舟救下林苇", storyTime: "午夜" });
});

test("a spoken sentence keeps its closing quotation mark", () => {
  const spoken = "闻舟递给你一盏灯：「拿着。」";
  const [given, met] = read(`${spoken}你遇见林苇。`);
  expect([given?.evidence, met?.evidence]).toEqual([spoken, "你遇见林苇。"]);
});

test("a paragraph is a line of the plain narrative", () => {
  expect(relationshipText("<p>雾&nbsp;起</p><br/>灯&amp;船<i>亮</i><script>1</script>")).toBe("雾 起\n\n灯&船 亮");
  expect(relationshipText(undefined)).toBe("");
});

const text = "闻舟救下林苇。闻舟替你系紧缆绳，也许林苇看见了。他们一起走了。";
const row = { source: "闻舟", target: "你", label: "系紧缆绳", evidence: "闻舟替你系紧缆绳" };
const proposals: [reason: string, row: unknown, taken: boolean][] = [
  ["word for word", row, true],
  ["evidence not in the text", { ...row, evidence: "闻舟替你系紧了缆绳" }, false],
  ["doubtful evidence", { ...row, evidence: "闻舟替你系紧缆绳，也许林苇看见了。" }, false],
  ["label not in the evidence", { ...row, label: "帮助" }, false],
  ["weak label", { ...row, source: "他们", label: "一起", evidence: "他们一起走了。" }, false],
  ["a person not in the evidence", { ...row, target: "林苇" }, false],
  ["found already", { ...row, target: "林苇", label: "救", evidence: "闻舟救下林苇" }, false],
  ["found already, reversed", { source: "林苇", target: "闻舟", label: "救下", evidence: "闻舟救下林苇。" }, false],
  ["no record", null, false],
  ["no texts", { source: 1, target: {}, label: [], evidence: 2 }, false],
];
for (const [reason, proposal, taken] of proposals)
  test(`a model's row: ${reason}`, () => {
    const added = read(text, { modelEvents: [proposal] }).slice(1);
    expect(added).toEqual(taken ? [{ ...row, target: "玩家", storyTime: "" }] : []);
  });

test("a model can tell that the player met somebody whom novels then call only 她", () => {
  const evidence = "林苇推门进来，没有看阿澄。";
  const meeting = { source: "玩家", target: "林苇", label: "相遇", evidence };
  const nobody = { ...meeting, target: "她", evidence: "她把灯放到阿澄手里。" };
  const absent = { ...meeting, target: "闻舟", evidence: "据说闻舟在船上。" };
  const modelEvents = [meeting, { ...meeting, target: "闻舟" }, { ...meeting, source: "闻舟" }, nobody, absent];
  expect(read(evidence + nobody.evidence + absent.evidence, { modelEvents })).toEqual([{ ...meeting, storyTime: "" }]);
});

test("a model knows people by their own names also where their story is told in another language", () => {
  const text = "Lin Wei looks up. He says nothing.";
  const meeting = { source: "玩家", target: "林苇", label: "相遇", evidence: "Lin Wei looks up." };
  const modelEvents = [meeting, { ...meeting, target: "周野" }, { ...meeting, target: "Anna" }];
  expect(read(text, { modelEvents })).toEqual([{ ...meeting, storyTime: "" }]);
});

test("a scene's characters are met once", () => {
  const narrative = "...雾很大。林苇站在灯下。你遇见闻舟。";
  const met = read(narrative, { encounters: ["闻舟", "林苇", "林苇", "Anna", "阿澄"] });
  expect(met.map(event => [event.target, event.label, event.evidence])).toEqual([
    ["闻舟", "遇见", "你遇见闻舟。"],
    ["林苇", "相遇", "林苇站在灯下。"],
    ["Anna", "相遇", "雾很大。"],
  ]);
  expect(read("", { encounters: ["闻舟"] })).toEqual([]);
  const siblings = { characters: ["沈砚", "沈砚秋"], encounters: ["沈砚", "沈砚秋"] };
  const seen = ["柜台后坐着沈砚。", "沈砚秋收了伞。"];
  expect(read(seen.toReversed().join(""), siblings).map(({ evidence }) => evidence)).toEqual(seen);
});

test("hostile texts take no longer than honest ones", () => {
  const start = process.cpuUsage();
  for (const piece of ["<script", "</p", "<br ", "救下你", "清晨 ", "与", "1.", "，李四救下你", " "])
    read(piece.repeat(100_000 / piece.length));
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(1500);
});
