import type { ReplyMedia, ScenePerson } from "../../contract/library";
import type {
  GuestInvited,
  GuestList,
  MediaAnswer,
  MemoryAnswer,
  MemoryView,
  RelationshipGraph,
  SearchAnswer,
  SearchHit,
  TranscriptPreview,
} from "../../contract/play";
import type { Call, Routes } from "./routes";

/** What stands around a conversation: its memory, people, pictures and sounds, search and transcripts. */
export function aroundRoutes(): Routes {
  let memory: MemoryView = {
    conversation_id: "first",
    summary: `1. 程砚接下雾港邮局的代班差事，在邮袋底找到一封寄给白礁灯房沈阿满的蓝封皮信，邮戳是四十年前的。
2. 信没有拆。封口的糨糊里掺了沙，纸背压着一行字：灯灭以后再送。
3. 值夜的老许说，灯房九二年熄灯，九三年没了人，信却一直有。
4. 程砚上了闻舟的船。快到白礁时，熄了三十年的灯塔自己转了起来。
5. 他把信对着灯光晃了三下，灯停住，礁上有人开门，问这封信是送来的，还是送回来的。`,
    world: "",
    summary_on: 1,
    world_on: 1,
    revision: 5,
    updated_at: 0,
    graph,
    graphPending: false,
  };
  const media = new Map<string, ReplyMedia[]>();
  let people: ScenePerson[] = [{ name: "沈阿满", appearance: "灰蓝布衫，提一盏没有点的灯" }];

  function add({ parts: [message = ""], members }: Call, item: Partial<ReplyMedia>) {
    const kind = item.kind ?? "image";
    const made = {
      id: String(members.request_id),
      kind,
      type: kind === "image" ? "image/webp" : "audio/mpeg",
      url: "/assets/mist-harbor.webp",
      name: kind === "image" ? "场景插画" : "剧情配音",
      createdAt: new Date().toISOString(),
      ...item,
    };
    const items = [...(media.get(message) ?? []), made];
    media.set(message, items);
    return { items };
  }

  return {
    "GET /conversations/memory": (): MemoryAnswer => ({ memory }),
    "POST /conversations/memory"({ members }): MemoryAnswer {
      if (members.expected_revision !== memory.revision) throw new Error("本轮回的记忆已经更新，请重新读取后再保存。");
      const { summary, summary_on, world_on } = members as Partial<MemoryView>;
      const changed = { summary, summary_on, world_on, revision: memory.revision + 1 };
      memory = { ...memory, ...(JSON.parse(JSON.stringify(changed)) as object) };
      return { memory };
    },
    "GET /conversations/invite": (): GuestList => ({
      people: [
        { id: "wen", name: "闻舟", chapter: "北堤的摆渡人" },
        { id: "xu", name: "老许", chapter: "修网的人" },
      ],
      saveName: "雾港来信 · 第 1 周目",
      anchor: "t4",
    }),
    "POST /conversations/invite": ({ members }): GuestInvited => ({
      name: members.characterId === "wen" ? "闻舟" : "老许",
      bondId: "bond",
      existing: false,
    }),

    "GET /messages/*/media": ({ record, parts: [message = ""] }): MediaAnswer => ({
      items: media.get(message) ?? [],
      characters: people,
      scene: [...record.messages.values()].flat().find(row => row.id === message)?.answer ?? "",
    }),
    "POST /messages/*/media"(call) {
      const { parts, members } = call;
      const { action, itemId, placement, enabled, kind, name, url } = members;
      if (action === "attach") return add(call, { kind, name, url } as Partial<ReplyMedia>);
      const items = (media.get(parts[0] ?? "") ?? []).filter(item => action !== "remove" || item.id !== itemId);
      const changed = items.map(item => (item.id === itemId ? { ...item, [String(placement)]: enabled } : item));
      media.set(parts[0] ?? "", changed);
      return { items: changed };
    },
    "POST /messages/*/illustrate": async call => {
      await pause(1500);
      return add(call, {});
    },
    "POST /messages/*/narrate": () => {
      throw new Error("请先在设置中为语音选择一个模型连接。");
    },
    "POST /messages/*/characters"({ members }) {
      if (members.action === "extract") return { characters: [{ name: "闻舟", appearance: "蓑衣，旧草帽，四十来岁" }] };
      people = members.characters as ScenePerson[];
      return { characters: people };
    },

    "GET /conversations/search": ({ record, members }): SearchAnswer => {
      const term = String(members.q).toLowerCase();
      const offset = Number(members.offset ?? 0);
      const hits = record.conversations.flatMap(({ id, name }) => {
        const own: SearchHit[] = [
          { conversation_id: id, name, updated_at: "", kind: "title", message_id: null, excerpt: name },
        ];
        for (const row of record.messages.get(id)?.toReversed() ?? [])
          own.push({
            conversation_id: id,
            name,
            updated_at: "",
            kind: row.query ? "query" : "answer",
            message_id: row.id,
            excerpt: row.query || row.answer,
          });
        return own.filter(hit => hit.excerpt.toLowerCase().includes(term));
      });
      return { items: hits.slice(offset, offset + 30), next: hits.length > offset + 30 ? offset + 30 : null };
    },
    "POST /conversations/export": ({ members }) =>
      members.format === "txt"
        ? { text: "\ufeff[USER]:\n看海\n", name: "雾港来信 · 第 1 周目" }
        : { code: "LTXY-0001" },
    "POST /conversations/import"({ record, members }) {
      if (!members.preview_only) return { id: record.conversations[0]?.id };
      const report: TranscriptPreview = {
        count: 12,
        partial: 1,
        warnings: [{ round: 3, missing: "AI 回复" }],
        first: { query: "看海", answer: "远处的水面收起最后一点光。" },
      };
      return report;
    },
  };
}

const pause = (ms: number) => new Promise(done => setTimeout(done, ms));

const names = ["程砚", "闻舟", "老许", "林苇", "沈阿满", "陈九", "何栖", "卖灯油的女人", "码头上的孩子"];
const ties: [source: number, target: number, count: number][] = [
  [0, 1, 4],
  [0, 2, 3],
  [0, 3, 2],
  [4, 0, 2],
  [1, 4, 2],
  [2, 5, 1],
  [4, 6, 1],
  [1, 7, 1],
  [2, 8, 1],
];
const graph: RelationshipGraph = {
  nodes: names.map((name, id) => ({ id: `${id}`, name, isPlayer: id === 0 })),
  edges: ties.map(([source, target, count]) => ({ source: `${source}`, target: `${target}`, count, label: "同行" })),
  events: ties.flatMap(([source, target, count]) =>
    Array.from({ length: count }, (_, index) => ({
      id: `${source}-${target}-${index}`,
      source: `${source}`,
      target: `${target}`,
      label: index ? "载他去白礁" : "初次相遇",
      evidence: "他把篙横在膝上，让退潮替他划。",
      storyTime: index ? "二十二点五十二分" : "",
      turn: index + 2,
      turnId: `t${index + 1}`,
      messageId: `first|t${index + 1}|answer`,
    })),
  ),
};
