import type { Conversation, MessageRow, PlayConfig, WorldApp } from "../../contract/play";
import { jacketStyle } from "../../src/kit/world-atmosphere";

/** What the stand-in service answers from. It lives as long as the service, so that pages can change it. */
export interface Record {
  app: WorldApp;
  config: PlayConfig;
  conversations: Conversation[];
  messages: Map<string, MessageRow[]>;
  /** What has been typed and not sent, by conversation. */
  drafts: Map<string, string>;
}

export function newRecord(): Record {
  const conversations = [
    conversation("first", "雾港来信 · 第 1 周目", "2026-03-02T14:58:00Z", true),
    conversation("stayed", "没有上船的那一夜", "2026-02-27T13:20:00Z", true),
    conversation("fresh", "替沈阿满点灯，一直点到退潮以后的第三个早晨", "2026-02-11T09:02:00Z", false),
  ];
  return {
    app,
    config,
    conversations,
    messages: new Map([
      ["first", rows("first", "2026-03-02T14:41:00Z", story)],
      ["stayed", rows("stayed", "2026-02-27T13:02:00Z", story.slice(0, 2))],
      ["fresh", rows("fresh", "2026-02-11T09:02:00Z", story.slice(0, 1))],
    ]),
    drafts: new Map(),
  };
}

export const app: WorldApp = {
  id: "mist-harbor",
  name: "雾港来信",
  summary: "退信簿第五行是空的，北堤的摆渡人说，那是用海水写的。",
  description:
    "退信簿第五行是空的，北堤的摆渡人说，那是用海水写的。\n\n你是雾港邮局的代班邮差，只做一个冬天。这里的信会迟到，会走错年份，偶尔也会比写信的人先到。",
  cover: "/assets/mist-harbor.webp",
  jacket: jacketStyle({ title: "雾港来信" }),
  creator_name: "林舟",
  author_name: "林舟",
  creator: { id: "local", name: "林舟" },
  status: "published",
  draft_version: 0,
  char_card: 0,
  mode: "chat",
  audience: "通用",
  tags: [
    { id: "tag-悬疑", name: "悬疑" },
    { id: "tag-海港", name: "海港" },
  ],
  is_deleted: 0,
  rating_count: 1,
  rating_sum: 9,
};

export const config: PlayConfig = {
  opening_statement: "邮局七点关门。六点五十八分，你接下了这份差事。",
  suggested_questions: ["前任去了哪里", "蓝封皮的信是谁寄的"],
  suggest_after_answer: true,
  preset_chats: ["我是新来的邮差，钥匙呢？", "先把邮袋里的信倒出来，一封一封看", "站在门口，听雾号响完"],
  quick_commands: [
    { command: "看潮位", content: "我停下来，看一眼今夜的潮位。" },
    { command: "翻退信簿", content: "我翻开退信簿，从第一行看起。" },
  ],
  regex_replaces: [],
  pre_chat_form: [],
  bg_image: "",
  bg_mobile: "",
  bgm_url: "",
  char_avatar: "",
  cg_images: [],
  workflow_billing: { enabled: false, extra_steps: 0, covered_by_free_reply: false },
  memory_enabled: true,
};

/** Each turn: what the player does, and the reply. */
const story: [query: string, answer: string][] = [
  [
    "",
    "邮局七点关门。六点五十八分，你接下了这份差事。\n前任留给你一串钥匙、一只漏水的邮袋，还有一句话：「蓝封皮的信，别让它过夜。」\n袋底正好躺着一封。收信人写的是「白礁灯房，沈阿满」，邮戳是四十年前的，邮票上的胶却还没有干。",
  ],
  [
    "先不拆。把信凑到灯下，看看封口有没有被人动过。",
    "封口是好的，只是糨糊里掺了沙，细得像被人筛过。\n你把信翻过来。纸背有一道浅浅的凹痕，是隔着另一张纸写字时压下的，要斜着光才认得出：灯灭以后再送。\n门外的雾号响了一声。今夜的潮汐表上，没有船要进港。",
  ],
  [
    "去问值夜的老许，白礁灯房里还住着人吗？",
    "老许没有抬头，梭子从一只破网眼里穿过去。\n「灯是九二年熄的，人是九三年走的。」他把线咬断，想了想，又说，「走的是人。信一直有。」\n他朝窗外扬了扬下巴。北堤尽头泊着一条小船，船尾坐着一个人，像是已经等了你很久。",
  ],
  [
    "带上信，跟那个人上船。",
    "船离岸的时候没有声音。撑船的人叫闻舟，他把篙横在膝上，让退潮替他划。\n白礁先是一团影子，后来是一道光。熄了三十年的灯塔正一明一暗地转着，不像在指路，倒像在替谁数潮水。",
  ],
  [
    "把信举高，对着灯光晃三下。",
    "灯停了。\n不是熄灭，是停在亮着的那一刻，像一个人听见有人喊自己的名字，忽然站住。\n过了很久，礁石上有一扇门开了。门里的人提着一盏没有点的灯，隔着水问你：「这封信，是送来的，还是送回来的？」",
  ],
];

const seconds = (time: string): number => Math.floor(Date.parse(time) / 1000);

const conversation = (id: string, name: string, updated: string, isBegun: boolean): Conversation => ({
  id,
  name,
  created_at: seconds(updated) - 3600,
  updated_at: seconds(updated),
  model: "narrator",
  branch_root: null,
  intro_done: isBegun,
});

const rows = (conversationId: string, start: string, turns: typeof story): MessageRow[] =>
  turns.flatMap(([query, answer], index) =>
    turnRows(conversationId, `t${index}`, seconds(start) + index * 240, query, answer),
  );

export function turnRows(
  conversationId: string,
  turnId: string,
  createdAt: number,
  query: string,
  answer: string,
): MessageRow[] {
  const common = {
    conversation_id: conversationId,
    created_at: createdAt,
    inputs: {},
    images: [],
    world_hits: [],
    plain_text: false,
    model: "narrator",
    points_cost: 0,
    input_cost: 0,
    output_cost: 0,
    truncated: 0,
    refunded: 0,
  } as const;
  const queryId = `${conversationId}|${turnId}|query`;
  const made: MessageRow[] = [];
  if (query) made.push({ ...common, images: [], world_hits: [], id: queryId, parent_id: null, query, answer: "" });
  if (answer)
    made.push({
      ...common,
      images: [],
      world_hits: answer.includes("灯")
        ? [
            {
              name: "白礁灯房",
              content: "礁上只有一座灯塔。九二年停用，此后每逢大雾，仍有人在夜里看见它亮。",
            },
            { name: "沈阿满", content: "守灯人的女儿。只在退潮时开门，从不先报自己的名字。" },
          ]
        : [],
      id: `${conversationId}|${turnId}|answer`,
      parent_id: query ? queryId : null,
      query: "",
      answer,
      refreshable: !!query,
      generated: !!query,
      illustrations: [],
      backdrop: "",
    });
  return made;
}
