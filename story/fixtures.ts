import type { Book, Library, Save, Settings, Turn } from "../contract/library";

interface Records extends Partial<Omit<Library, "settings">> {
  settings?: Partial<Settings>;
}

/** A library that holds these records and nothing else. */
export function smallLibrary({ settings, ...records }: Records = {}): Library {
  return {
    books: [],
    saves: [],
    bonds: [],
    drafts: [],
    office: {},
    ...records,
    settings: { connections: [], ...settings } as Settings,
  };
}

/** The smallest book worth playing: a quay where the player meets someone, and an ending. It passes validation. */
export function smallBook(changes: Partial<Book> = {}): Book {
  return {
    id: "harbour",
    version: "1.0.0",
    title: "雾港",
    author: "林舟",
    summary: "一封信在雾里等人。",
    tags: ["海港"],
    opening: "quay",
    nodes: [
      {
        id: "quay",
        title: "码头",
        text: "闻舟把一件蓑衣递给你。",
        encounters: ["wen"],
        choices: [{ label: "上船", to: "lamp", effects: { set: { ticket: true } } }],
      },
      { id: "lamp", title: "灯塔", text: "灯亮了。", ending: true, choices: [] },
    ],
    characters: [
      { id: "wen", name: "闻舟", description: "摆渡人。" },
      { id: "lin", name: "林苇", description: "水文员。" },
    ],
    assets: [],
    ...changes,
  };
}

/** A save of that book with one turn for each text; a turn can be given as a record where more matters. */
export function smallSave(turns: (string | Partial<Turn>)[] = [""], changes: Partial<Save> = {}): Save {
  const book = changes.book ?? smallBook();
  const createdAt = "2026-01-01T00:00:00.000Z";
  return {
    id: "save",
    bookId: book.id,
    version: book.version,
    book,
    name: "第一次",
    identity: "旅人",
    createdAt,
    updatedAt: createdAt,
    turns: turns.map((turn, index) => ({
      id: `turn-${index}`,
      nodeId: "quay",
      title: "码头",
      action: index ? "等待" : "",
      text: "",
      flags: {},
      encounters: [],
      kind: index ? "model" : "story",
      createdAt,
      ...(typeof turn === "string" ? { text: turn } : turn),
    })),
    checkpoints: [],
    ...changes,
  };
}
