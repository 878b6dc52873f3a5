import type {
  AssistChatAnswer,
  CatalogueWork,
  DraftView,
  EncounterForm,
  FillAnswer,
  LibraryImage,
  NewWork,
  PreviewEvent,
  PublishAnswer,
  StudioApp,
  StudioConfig,
  TagGroup,
  UploadAnswer,
  WorkChange,
} from "../../contract/studio";
import { jacketStyle } from "../../src/kit/world-atmosphere";
import type { Routes } from "./routes";

/** The studio: a world that is being written, a character card, and others. All stay as they were saved last. */
export function studioRoutes(): Routes {
  const works = new Map([world, card, ...others].map(work => [work.app.id, work]));
  const workOf = (id = ""): DraftView => {
    const work = works.get(id);
    if (!work) throw new Error("作品不存在或已删除。");
    return work;
  };

  return {
    "GET /explore/tag-groups": (): { items: TagGroup[] } => ({ items: tagGroups }),
    "GET /image/library": (): { items: LibraryImage[] } => ({
      items: ["jacket-tide", "jacket-city", "jacket-river", "mist-harbor"].map(name => ({
        id: name,
        url: `/assets/${name}.webp`,
        prompt: name,
        model: "作品素材",
        cost: 0,
        size: "",
        created_at: 0,
      })),
    }),
    "GET /my/voices": () => ({ items: [{ voice_id: "urn:speech:zh-CN:female-mandarin-01", kind: "本机" }] }),
    "POST /voice-design"() {
      throw new Error("当前音色服务未连接。可在角色音色库选择本机朗读音色，或连接支持设计与复刻的语音服务。");
    },
    "POST /upload": ({ members }): UploadAnswer => ({ url: String(members.data_url), kind: "image" }),
    "GET /my/apps": () => ({ apps: Array.from(works.values(), catalogueWork) }),
    "POST /my/apps"({ members }) {
      const { name = "", mode = "chat", char_card } = members as NewWork;
      const id = crypto.randomUUID();
      const begun = { ...app, id, name, mode, summary: "", cover: "", tags: [], collection: "", play_count: 0 };
      const isCard = char_card ? 1 : 0;
      works.set(id, { app: { ...begun, char_card: isCard, draft_version: 1 }, config: { ...config, pre_prompt: "" } });
      return { id, name, mode };
    },
    "DELETE /my/apps/*"({ parts: [id = ""] }) {
      if (!works.delete(id)) throw new Error("请在书架管理这部作品。");
    },
    "POST /my/encounter-template"({ members }) {
      const [first, second] = (members as unknown as EncounterForm).branches;
      if (first?.label === second?.label) throw new Error("两条时间线需要各自的选择与经历。");
    },
    "GET /my/apps/*": ({ parts: [id] }) => workOf(id),
    "PUT /my/apps/*"({ parts: [id], members }): DraftView {
      const { app, config } = workOf(id);
      const change = members as WorkChange;
      if ((change.expected_version ?? app.draft_version) !== app.draft_version)
        throw new Error("另一窗口已保存修改，请重新打开作品后继续。");
      const { config: settings, expected_version: _version, tag_ids, char_card: _card, ...fields } = change;
      const known = tagGroups.flatMap(group => group.children);
      const tags = tag_ids ? known.filter(tag => tag_ids.includes(tag.id)) : app.tags;
      const saved: DraftView = {
        app: { ...app, ...(fields as Partial<StudioApp>), tags, draft_version: app.draft_version + 1, status: "draft" },
        config: { ...config, ...settings } as StudioConfig,
      };
      works.set(app.id, saved);
      return saved;
    },
    "POST /my/apps/*/publish"({ parts: [id], members }): PublishAnswer {
      const { app, config } = workOf(id);
      const at = Number(members.scheduled_at);
      const status = at ? "approved_scheduled" : "published";
      const published = { ...app, status, public_status: "published", published_version: app.draft_version } as const;
      works.set(app.id, { app: published, config });
      return { app: published, status, version: app.draft_version, revision_id: "1", scheduled_at: at };
    },
    "GET /my/apps/*/world-package"() {
      throw new Error("请先把这部作品发布到本机，再分享可游玩的世界书。");
    },
    async "POST /my/apps/*/preview"({ members, signal, onEvent }) {
      const send = (event: PreviewEvent) => onEvent(event);
      if (String(members.test_message).includes("失败"))
        send({ event: "error", data: { msg: "模型服务没有回应，请稍后重试。" } });
      else
        for (const delta of trial.match(/.{1,6}/gs) ?? []) {
          if (signal.aborted) return;
          send({ event: "text", data: { delta } });
          await new Promise(done => setTimeout(done, 20));
        }
      send({ event: "done", data: { len: trial.length } });
    },
    "POST /studio/ai-fill": (): FillAnswer => ({
      field: "all",
      payload: {
        summary: "画到最后一笔，海里会少一个名字。",
        opening: "沈既白把潮簿推到你面前，上面只写了一半。",
        suggested: ["翻到潮簿第一页", "问她昨夜是谁落的笔"],
      },
    }),
    "POST /studio/ai-chat": ({ members }): AssistChatAnswer => ({
      reply: "可以把「不画」写成另一种落笔：每天日落前若没有新的一笔，潮簿上就有一座旧岛自己褪色。",
      update:
        members.field === "form"
          ? { form_html: "<!DOCTYPE html><html><body><input data-key='姓名'></body></html>" }
          : { [String(members.field)]: "每天日落前若没有新的一笔，潮簿上就有一座旧岛自己褪色。" },
    }),
  };
}

const trial = `你没有拿笔，先数了数窗户。
对岸那座小岛上，有四扇窗亮着。最低的一扇里，一个女人正把晾着的床单收进来，叠好，又抖开，重新晾上。
「四户。」沈既白在你身后说，「她每天收两次。画到第三笔的时候，她就不收了。」`;

const group = (name: string, tags: string): TagGroup => ({
  id: `group-${name}`,
  name,
  children: tags.split(" ").map(tag => ({ id: `tag-${tag}`, name: tag, group_id: `group-${name}` })),
});

const tagGroups = [
  group("通用", "通用助手 闲聊陪伴 学习辅导"),
  group("角色扮演", "古风 现代都市 校园 奇幻世界 科幻未来 武侠江湖 悬疑推理 历史人物"),
  group("创作工具", "写作助手 故事大纲 文风模仿 润色改写 头脑风暴"),
  group("生活助手", "心理咨询 职场顾问 情感陪伴 生活妙招 旅行规划"),
  group("游戏娱乐", "文字冒险 互动小说 角色扮演游戏 解谜游戏 模拟养成"),
  group("学习成长", "语言学习 编程教学 考试辅导 知识科普 读书笔记"),
  group("馆藏", "航海 冒险 海港"),
];

const app: StudioApp = {
  id: "coral-survey",
  creator_id: "local",
  name: "珊瑚海的测绘员",
  summary: "海图上每填一笔，海里就少一座岛。今天轮到你执笔。",
  description:
    "南珊瑚海没有一张完整的海图。不是没人画过，是画完的那天，海就不在那里了。\n\n你接过前任执笔员的桌子。抽屉里有半瓶退墨，一本记到一半的潮簿，还有一座小岛的草图，岛名是你的名字。",
  author: "林舟",
  shelf_backed: false,
  on_shelf: false,
  shelf_title: "",
  has_story_nodes: true,
  requires_prompt: true,
  mode: "advanced",
  char_card: 0,
  cover: "/assets/jacket-tide.webp",
  lang: "简体中文",
  audience: "通用",
  collection: "海图三部曲",
  is_anonymous: 0,
  disable_css_mod: 0,
  mod_permission: 3,
  tags: ["奇幻世界", "文字冒险", "航海"].map(name => ({ id: `tag-${name}`, name, group_id: "" })),
  tip_goal: 0,
  age_rating: 0,
  draft_version: 7,
  published_version: null,
  status: "draft",
  public_status: "draft",
  pending_version: null,
  review_revision_id: null,
  review_note: "",
  scheduled_at: 0,
  scheduled_revision_id: null,
  created_at: 1_797_000_000,
  updated_at: 1_797_600_000,
  play_count: 12,
  message_count: 96,
};

const entry = (name: string, category: string, keywords: string, content: string, more = {}) => ({
  name,
  category,
  keywords,
  content,
  trigger_scope: "user",
  match_mode: "or",
  impact_scope: ["prompt"],
  probability: 100,
  ...more,
});

const config: StudioConfig = {
  pre_prompt: `这是一片会被地图吃掉的海。测绘局每画准一座岛，那座岛就从海里退去，只留在纸上。玩家是新来的执笔员，手里有一支灌了退墨的笔：画错的地方，岛会回来，回来的却不一定是原来那座。

用第二人称叙述，少用形容词，多写手上的动作和水的声音。人物不解释世界，他们只在其中过日子。

每次落笔之前，先让玩家看见岛上还有谁。每次落笔之后，写出少了哪一种声音。

不替玩家下决定，不总结寓意。`,
  pre_text: "回应控制在四百字以内。先写看得见的，再写听得见的。",
  post_text: "若玩家要落笔，先写明这一笔会让哪座岛离开海面，再问是否继续。",
  world_book: [
    entry(
      "落笔的代价",
      "规则",
      "落笔,描线,填图",
      "每描准一段海岸线，那段海岸便从海里退去，连同岸上的树、井和人声。岛不沉，也不碎，只是海水在那里合拢，像从来没有分开过。居民大多事先知道，会把不想带进纸里的东西先搬上船。",
    ),
    entry(
      "退墨",
      "规则",
      "退墨,灰蓝色的墨,擦掉",
      "用乌贼囊和隔夜的雨水调成，灰蓝色，干后几乎看不见。用它描过的线会在三次潮汐之内褪去，岛随之回来。回来的岛常有一处不对：多一口井，少一级台阶，或者所有的钟都慢半个时辰。",
      { impact_scope: ["prompt", "post"] },
    ),
    entry(
      "没有影子的礁",
      "地点",
      "没有影子的礁,东南角,空白",
      "总图东南角的一处空白。正午时分，礁边的船都有影子，唯独礁石没有。老测绘员说，那是画过两次的地方。",
      { trigger_scope: "ai", scan_depth: 3, probability: 60 },
    ),
    entry(
      "沈既白",
      "人物",
      "沈既白,局长",
      "测绘局代理局长，五十岁上下，左手戴着执笔用的薄手套，从不摘。说话先报数目，再报名字：「三十七座。昨晚剩三十六座。」她签发每一张海图，也替每一座离开的岛留一盏灯。",
      { trigger_scope: "ai" },
    ),
  ],
  world_categories: ["规则", "地点", "人物"],
  memory_limit: 12,
  memory_type: 1,
  preset_type: 1,
  completion_params: { temperature: 0.9, max_tokens: 1200, frequency_penalty: 0.3 },
  regex_replaces: [
    {
      pattern: String.raw`【状态栏】([^|]+)\|([^|]+)\|([^|]+)\|([^|]+)【/状态栏】`,
      replacement: "<div>名字：$1 · 性别：$2 · 年龄：$3 · 等级：$4</div>",
      target: "ai",
    },
    { pattern: String.raw`【状态】\s*`, replacement: "", target: "ai", display_only: true },
    { pattern: String.raw`(\d+)座岛`, replacement: "$1 座岛", target: "user" },
  ],
  quick_commands: [
    { command: "/潮簿", content: "翻开潮簿，念出今天离开海面的岛和它们的时辰。" },
    { command: "/收笔", content: "我把笔搁下，先不画。" },
  ],
  preset_chats: ["我是来报到的", "今天有几座岛？"],
  banned_words: ["快进到结局", "直接告诉我真相"],
  opening_statement: "你的桌子靠窗。窗外应当有一座岛，海图上也这么画着。",
  ai_opening_statements:
    "沈既白把一只薄手套放在你桌上，没有坐下。\n\n「昨晚三十七座。」她看着窗外说，「今早三十六座。你来之前，没有人动过笔。」",
  suggested_questions: ["先不落笔，问问岛上还住着谁", "把前任留下的草图对着光看", "去码头找阿榫，借一条小船"],
  suggest_after_answer: true,
  ai_summary_enabled: true,
  bg_image: "/assets/jacket-tide.webp",
  bgm_url: "",
  bgm_autoplay: true,
  cg_images: [
    {
      name: "没有影子的礁",
      image: "/assets/jacket-tide.webp",
      keywords: "礁石, 正午, 没有影子",
      match_mode: "or",
      region: "chat",
    },
    {
      name: "退潮后的测绘局",
      image: "/assets/jacket-river.webp",
      keywords: "退潮, 测绘局",
      match_mode: "and",
      region: "bg",
    },
  ],
  form_html: "",
  pre_chat_form: [],
  workflow: [],
  knowledge_base: [],
};

const world: DraftView = { app, config };

const card: DraftView = {
  app: {
    ...app,
    id: "shen-jibai",
    name: "沈既白",
    summary: "测绘局代理局长。左手的薄手套从不摘，说话先报数目再报名字。",
    char_card: 1,
    mode: "chat",
    has_story_nodes: false,
    collection: "",
  },
  config: { ...config, char_avatar: "/assets/observatory.webp", char_voice_id: "female-chengshu", world_book: [] },
};

const published = { status: "published", public_status: "published", published_version: 7, on_shelf: true } as const;

const written: [name: string, summary: string, tag: string, fields: Partial<StudioApp>][] = [
  ["永宁坊晚钟", "晚钟敲过一百零八下，坊门落锁，你还差一份口供。", "历史", published],
  [
    "苹果园的第三个夏天",
    "外婆留下一园苹果和一本账，账上欠的全是人情。",
    "治愈",
    { ...published, shelf_title: "苹果园的夏天", shelf_backed: true, mode: "chat" },
  ],
  [
    "夜雨巷十三号",
    "这条巷子只有十二户。雨停以后，有人按响了第十三户的门铃。",
    "悬疑",
    { ...published, status: "approved_scheduled", mode: "chat" },
  ],
  ["未命名作品", "", "科幻", { mode: "chat", play_count: 0, created_at: 0 }],
  [
    "The Lighthouse Keeper’s Second Winter, or What the Tide Returned to the Wrong Address",
    "灯塔看守人收到一封三十年前寄出的信，信里写着明天的潮位、后天的风向，以及他从来没有告诉过任何人的那个名字。他决定在退潮以前把它送回去，送给那个还没有出生的寄信人。",
    "航海",
    { creator_id: "" as "local" },
  ],
  ...Array.from({ length: 24 }, (_, volume): (typeof written)[number] => [
    `潮汐志 · 第 ${volume + 1} 卷`,
    "一卷记一个月的潮。",
    "海洋",
    { collection: "潮汐志" },
  ]),
];

const others = written.map(
  ([name, summary, tag, fields], place): DraftView => ({
    app: {
      ...app,
      id: `written-${place}`,
      name,
      summary,
      tags: [{ id: `tag-${tag}`, name: tag, group_id: "" }],
      cover: "",
      collection: "",
      created_at: app.created_at - (place + 1) * 1_500_000,
      ...fields,
    },
    config,
  }),
);

function catalogueWork({ app }: DraftView): CatalogueWork {
  return {
    ...app,
    jacket_poster: app.cover,
    jacket: jacketStyle({ title: app.name, tags: app.tags.map(tag => tag.name) }),
  };
}
