import type { GenerationJob, Production, WorkKind, WorkSource, WorkStatus } from "../../contract/works";
import type { ComicContent } from "./comics";
import type { NovelContent } from "./novel";

/**
 * Works that aren't public: what authors write in the workshop, and what waits for its review. `version` counts what was
 * saved so far; the jobs of a work were all applied, or made for an earlier version.
 */
export interface DraftContent extends Omit<NovelContent, "chapters"> {
  status: Exclude<WorkStatus, "published">;
  version: number;
  /** Of a rejected work. */
  note?: string;
  chapters?: NovelContent["chapters"];
  /** Of a comic. Its pictures are private. */
  pages?: ComicContent["pages"];
  source?: WorkSource;
  character_notes?: string;
  production?: Production;
  jobs?: Pick<GenerationJob, "action" | "status" | "version" | "result" | "error">[];
}

export const kindOf = ({ pages }: DraftContent): WorkKind => (pages ? "comic" : "novel");

const harbour: NovelContent["chapters"] = [
  [
    "退信簿",
    `退信簿有三本，前两本是铁皮的，第三本是水泡过的。

我翻到第三本，看见了自己的名字。字是邮局的老周写的，他写「舟」字，最后一点总要顿一下，像船靠岸。

退信的理由写着：收件人尚未抵达。

我到雾港才两天。信上的邮戳，是去年冬天。`,
  ],
  [
    "北堤",
    `渡票上没有日期，只有一个时间：第五班。

闻舟在北堤等人。他等人的样子跟别人不一样，不看表，也不看路，只看缆绳。缆绳绷紧一点，他就知道有人往这边走了。

「第五班不是停了吗？」我把票给他看。

「票没有停。」他说，「船就得去。」`,
  ],
  [
    "收件人",
    `船开到雾里，灯看不见了，岸也看不见了。闻舟把篙收上来，让水自己走。

我把那封信拿出来。封口是潮的，一碰就开。

里面是空的。只有信封背面，有一行很浅的铅笔字，要对着光斜过来才看得出：

等你到了，再写。`,
  ],
];

const letter: NovelContent["chapters"] = [
  [
    "第一封",
    `第一封信是写给房东的，说水管又响了。

她写完，读了一遍，把「又」字划掉。划掉以后，信就显得很有礼貌，也很不真实。她想了想，又把「又」字写回去了。`,
  ],
  [
    "第二封",
    `第二封写给天气预报员。

「您昨天说今天有风，」她写道，「我把风筝带来了。现在我和风筝坐在一起，我们都没有怪您。」`,
  ],
  [
    "第三封",
    `第三封没有抬头。她把笔帽拔下来，又盖上。

窗外有人在收衣服，竹竿敲着栏杆，一下，一下。楼下的孩子在背课文，背到「春天来了」，忘了后面是什么，就一遍一遍地重新让春天来。`,
  ],
  ["第四封", ""],
];

/** Its author has touched it up since. */
const polishedLetter = `第三封没有抬头。她把笔帽拔下来，又盖上。

窗外有人在收衣服，竹竿敲着栏杆，一下，一下。楼下的孩子在背课文，背到「春天来了」，就停住了。`;

const unsentOutline = [
  { title: "第四封", brief: "写给从前的自己。她发现那个地址现在住着别人，那人替她回了信。" },
  { title: "第五封", brief: "回信的人约她见面。她带着风筝去了。" },
  { title: "第六封", brief: "两个人谁也没有提信的事，只是把水管修好了。" },
];

export const drafts: DraftContent[] = [
  {
    id: "seventh-letter",
    author: "reader",
    title: "第七封信",
    summary: "她每天写一封信，都没有寄。第四封的地址上，有人替她回了。",
    cover: "/assets/covers/misprints.webp",
    daysAgo: 0.1,
    status: "draft",
    version: 6,
    chapters: letter,
    character_notes: "她：三十岁上下，租房，话少，写信的时候话多。不写名字。\n回信的人：字很圆，爱用逗号。",
    production: {
      outline: unsentOutline,
      chapter_briefs: { "2": "没有收信人的一封，写她不敢写的事。", "3": "写给从前的自己。结尾要有人回信。" },
      plan: {
        summary: "先写完第四封，让「有人回信」落到实处，再回头把前三封的语气统一得更轻。",
        steps: [
          {
            title: "安排后三封",
            instruction: "从第四封往后，安排三封信。",
            index: 0,
            action: "outline",
            completed: true,
          },
          {
            title: "起草第四封",
            instruction: "写给从前的自己，结尾有人回信。",
            index: 3,
            action: "draft",
            completed: false,
          },
          {
            title: "润色第三封",
            instruction: "删去解释，留下窗外的声音。",
            index: 2,
            action: "polish",
            completed: true,
          },
        ],
      },
    },
    jobs: [
      {
        action: "polish",
        status: "succeeded",
        version: 4,
        error: "",
        result: { content: { chapters: [null, null, { title: "第三封", text: polishedLetter }, null] } },
      },
      {
        action: "draft",
        status: "succeeded",
        version: 3,
        error: "",
        result: {
          content: {
            chapters: [null, null, { title: "第三封", text: "第三封没有抬头。她想了很久，只写下今天的日期。" }, null],
          },
        },
      },
      {
        action: "outline",
        status: "succeeded",
        version: 2,
        error: "",
        result: { content: { production: { outline: unsentOutline } } },
      },
      {
        action: "plan",
        status: "succeeded",
        version: 1,
        error: "",
        result: {
          content: {
            production: {
              plan: {
                summary: "先定下一共几封信，再动笔。",
                steps: [
                  {
                    title: "安排章节",
                    instruction: "安排七封信各写给谁。",
                    index: 0,
                    action: "outline",
                    completed: false,
                  },
                ],
              },
            },
          },
        },
      },
      { action: "draft", status: "failed", version: 1, error: "模型没有把内容写完，请缩短要求后重试。", result: null },
    ],
  },
  {
    id: "my-night-in-mist-harbor",
    author: "reader",
    title: "雾港来信 · 我的那一夜",
    summary: "从一次游玩里整理出来的故事。信封是空的，这一点和游戏里一样。",
    cover: "/assets/mist-harbor.webp",
    daysAgo: 2,
    status: "draft",
    version: 3,
    chapters: harbour,
    source: {
      type: "interactive",
      title: "雾港来信",
      attribution: [
        { title: "雾港来信", author_name: "澜庭汐屿创作室" },
        { title: "第二周目", author_name: "林舟" },
      ],
      revision_id: "8c1f02ab77d04e15a2c9",
      snapshot: { content: { chapters: harbour.map(([title, text]) => ({ title, text })) } },
    },
  },
  {
    id: "north-dike-at-night",
    author: "reader",
    title: "北堤夜航",
    summary: "一条只在涨潮时才存在的航线，和一个从来不晕船的会计。",
    cover: "/assets/covers/yesterday-radio.webp",
    daysAgo: 1,
    status: "pending",
    version: 9,
    chapters: [
      [
        "账",
        `会计第一次上船，带了一把算盘。

「船上不用记账。」船长说。

「我记潮水。」会计说。他把算盘放在膝盖上，海一晃，珠子自己走，哗，哗，走得很匀。他低头看了一会儿，把最上面一排拨了回去。

「它多算了一次。」他说。`,
      ],
      [
        "航线",
        `涨潮的时候，北堤外面会多出一条路来。水下面有灯，一盏一盏，隔得一样远，像谁在海底修了一条街。

船长照着灯走。会计数着灯。数到第十九盏，两个人都不说话了。

第十九盏底下，有人开着窗户在吃晚饭。`,
      ],
    ],
  },
  {
    id: "dark-under-the-lamp",
    author: "reader",
    title: "灯下黑",
    summary: "侦探把全城都找遍了，除了自己的家。",
    daysAgo: 9,
    status: "rejected",
    version: 4,
    note: "第二章结尾和第三章开头接不上：侦探已经把钥匙交出去了，怎么又用它开了门？改好以后欢迎再交。",
    chapters: [
      [
        "委托",
        `委托人说，他丢了一样东西，但是不记得是什么。

「什么时候丢的？」侦探问。

「刚才。」委托人说，「上楼的时候还在。」

侦探把本子翻到新的一页，写上日期，然后抬头看了看自己的办公室。灯很亮。他忽然觉得，桌子底下的那一块，比别的地方要黑一些。`,
      ],
      ["钥匙", `侦探把自己家的钥匙交给了委托人，说，你先去那里等我，那里最安全，没有人会去找。`],
      ["开门", `他回到家，用钥匙开了门。`],
    ],
  },

  // what others have handed in
  {
    id: "frogs-parliament",
    author: "tangli",
    title: "青蛙议会",
    summary: "池塘里要选议长。每一只都说自己的声音最大，这回是真的。",
    cover: "/assets/covers/three-plots.webp",
    daysAgo: 0.5,
    status: "pending",
    version: 2,
    chapters: [
      [
        "第一次会议",
        `「肃静！」最老的青蛙说。

大家都叫「肃静」，叫了一个晚上。

天亮的时候，书记员（一只蜗牛）交上会议记录。记录上只有一个字：呱。后面写着：全体一致通过。`,
      ],
    ],
  },
  {
    id: "umbrella-weather",
    author: "mianmian",
    title: "伞的天气",
    summary: "下雨的时候人打伞。不下雨的时候，伞在做什么？",
    cover: "/uploads/ip-umbrella-shop.webp",
    daysAgo: 0.8,
    status: "pending",
    version: 3,
    pages: [
      ["/uploads/ip-umbrella-shop.webp", "不下雨的时候，伞在门后面，听。"],
      ["/uploads/ip-lamp-mender.webp", "它记得每一场雨，和每一次被忘在车上。"],
    ],
  },
  {
    id: "borrowed-mountain",
    author: "songjibai",
    title: "借来的山",
    summary: "山是借的，借期一百年，今天到期。",
    cover: "/assets/covers/green-creek.webp",
    daysAgo: 1.6,
    status: "pending",
    version: 12,
    source: {
      type: "novel",
      title: "山上九年",
      attribution: [{ title: "山上九年", author_name: "南枝" }],
      revision_id: "41d9be60f2a84c7b",
    },
    chapters: [
      [
        "到期",
        `来收山的人很客气，带着尺子。

「劳驾，请把山上的东西搬一搬。」

师父正在晒萝卜。他看看山，看看萝卜，说，那你等一等，快干了。

收山的人就坐下来等。等到太阳落下去，又升起来，萝卜才干。他帮着收进坛子，尝了一块，尺子忘在了石头上。`,
      ],
      [
        "续借",
        `过了三年，收山的人又来了。这回没有带尺子，带了一个坛子。

「续借，」他说，「是要交利息的。」

师父把他的坛子装满。两个人都没有提那座山。山也没有作声，只是往后坐了坐，让出一块晒得到太阳的地方。`,
      ],
    ],
  },
  {
    id: "radio-of-yesterday",
    author: "zhiliao",
    title: "只收得到昨天的收音机",
    summary: "它播的都是昨天的新闻。有一天，它播了一条昨天没有发生的事。",
    cover: "/assets/covers/yesterday-radio.webp",
    daysAgo: 2.4,
    status: "pending",
    version: 5,
    chapters: [
      [
        "昨天晴",
        `「各位听众，昨天晴。」

我已经知道了。昨天我就在外面。可是听它再说一遍，好像昨天又被人叠好了，放回抽屉里。

爷爷说，这台机器是修坏的。他本来想修好它，修着修着，就不想修了。`,
      ],
    ],
  },
];
