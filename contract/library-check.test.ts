import { describe, expect, test } from "vitest";
import { smallBook, smallSave } from "../story/fixtures";
import { cloneTree } from "./clone-tree";
import { validate } from "./library-check";

/** A record that passes, with one of everything that the rules look at. */
function soundLibrary() {
  const book = smallBook({
    version: "2",
    tags: ["海港"],
    assets: [{ id: "map", name: "地图", type: "image/png", data: "" }],
    worldEntries: [{ id: "fog", name: "雾", text: "起雾了。", keywords: ["雾"] }],
    openings: [{ nodeId: "nowhere", label: "从海上来" }],
    identityFields: [{ id: "name", label: "名字", options: ["林舟"] }],
    panels: [{ title: "状态", items: [{ key: "coins", label: "铜钱" }] }],
  });
  const save = smallSave(["雾。", "灯。"], {
    book,
    version: 2,
    checkpoints: [{ id: "first", turnId: "turn-0", name: "码头" }],
    localCharacters: [{ id: "own", name: "老何" }],
    identityFields: [{ label: "名字", value: "林舟" }],
  });
  const bond = {
    id: "bond",
    saveId: "gone",
    bookId: "gone",
    title: "",
    saveName: "",
    updatedAt: "",
    character: { id: "wen", name: "闻舟" },
    origin: { turnId: "gone", title: "", encounter: "" },
    messages: [{ id: "hello", role: "user", text: "在吗？" }],
    memories: [{ id: "boat", text: "一起坐过船。" }],
  };
  const appointment = {
    id: "post",
    bondId: "bond",
    name: "闻舟",
    role: "助手",
    workspaceId: "",
    preference: "",
    connectionId: "",
    plugins: ["search"],
    revision: 1,
    sources: [
      { name: "稿", text: "" },
      { name: "信.txt", file: true, path: "/信.txt" },
    ] as object[],
  };
  return {
    books: [book],
    saves: [save],
    bonds: [bond],
    drafts: [{ id: book.id, book, checkpoint: book, testSession: save }],
    office: { appointments: [appointment], spaces: [], tasks: [{}], schedules: [] },
    settings: { connections: [{ id: "own", model: "", baseUrl: "" }], routes: {} },
  };
}

const structure = "资料结构不完整，原资料库未被替换。";
const book = "资料库中含有不完整的世界书。";
const save = "资料库中的游玩存档、回合或检查点不完整。";
const draft = "草稿、恢复点或独立测试档结构不完整。";
const bond = "羁绊中的角色、初遇记录、记忆或消息不完整。";
const connection = "模型连接资料无效。";
const appointment = "长期助手的岗位或授权材料无效。";
const office = "资料库中的办公资料结构无效。";

/** What is put where, and the sentence that refuses it; null where it passes. */
const cases: [place: string, value: unknown, refusal: string | null][] = [
  ["books", null, structure],
  ["drafts.0", "text", structure],
  ["settings", [], structure],
  ["office", undefined, structure],

  ["books.0.id", "", book],
  ["books.0.version", 1.5, null],
  ["books.0.version", Number.NaN, book],
  ["books.0.nodes", [], book],
  ["books.0.nodes.1.id", "quay", book],
  ["books.0.nodes.0.choices.0.to", "nowhere", book],
  ["books.0.nodes.0.encounters", ["nobody"], book],
  ["books.0.nodes.0.encounters", undefined, null],
  ["books.0.nodes.0.media", ["nothing"], null],
  ["books.0.nodes.0.media", [1], book],
  ["books.0.characters.1.id", "wen", book],
  ["books.0.characters.0.aliases", null, null],
  ["books.0.characters.0.aliases", [1], book],
  ["books.0.assets", null, book],
  ["books.0.assets.0.data", 1, book],
  ["books.0.tags", [null], book],
  ["books.0.opening", null, book],
  ["books.0.worldEntries.0.keywords", "雾", book],
  ["books.0.openings.0.nodeId", null, book],
  ["books.0.identityFields.0.options", [1], book],
  ["books.0.panels.0.items", {}, book],

  ["saves.0.bookId", "other", save],
  ["saves.0.version", 1, save],
  ["saves.0.turns", [], save],
  ["saves.0.turns.1.id", "turn-0", save],
  ["saves.0.turns.0.nodeId", "nowhere", save],
  ["saves.0.turns.0.flags", [], save],
  ["saves.0.checkpoints.0.turnId", "nowhere", save],
  ["saves.0.localCharacters.0.name", null, save],
  ["saves.0.identityFields.0.value", 1, save],

  ["drafts.0.id", "other", draft],
  ["drafts.0.book.nodes.0.choices.0.to", "nowhere", null],
  ["drafts.0.book.nodes.0.encounters", ["nobody"], null],
  ["drafts.0.book.nodes", [], draft],
  ["drafts.0.checkpoint", null, draft],
  ["drafts.0.testSession.turns.0.nodeId", "nowhere", draft],

  ["bonds.0.messages.0.role", "system", bond],
  ["bonds.0.origin.turnId", "", bond],
  ["bonds.0.memories.0.text", null, bond],

  ["settings.connections", undefined, connection],
  ["settings.connections.0.model", null, connection],
  ["settings.routes", [], "资料库中的模型设置无效。"],

  ["office.appointments.0.revision", 0, appointment],
  ["office.appointments.0.revision", 2 ** 53, appointment],
  ["office.appointments.0.sources", Array(10).fill({ name: "稿", text: "" }), null],
  ["office.appointments.0.sources", Array(11).fill({ name: "稿", text: "" }), appointment],
  ["office.appointments.0.sources.0.text", "字".repeat(120_000), null],
  ["office.appointments.0.sources.0.text", "字".repeat(120_001), appointment],
  ["office.appointments.0.sources.1.path", "", appointment],
  ["office.appointments.0.sources.1.token", "", appointment],
  ["office.appointments.1", { ...soundLibrary().office.appointments[0], id: "second" }, appointment],
  ["office.appointments.1", { ...soundLibrary().office.appointments[0], id: "second", workspaceId: "other" }, null],
  ["office.tasks", [null], office],
  ["office.flows", {}, office],
];

describe("the library record", () => {
  test("passes with everything in it, and with nothing", () => {
    validate(soundLibrary());
    validate({ books: [], saves: [], bonds: [], drafts: [], office: {}, settings: { connections: [] } });
  });

  for (const [place, value, refusal] of cases)
    test(`${place} = ${String(JSON.stringify(value)).slice(0, 60)}: ${refusal ?? "passes"}`, () => {
      const library = cloneTree(soundLibrary());
      put(library, place.split("."), value);
      if (refusal) expect(() => validate(library)).toThrow(refusal);
      else validate(library);
    });
});

function put(owner: object, [name = "", ...rest]: string[], value: unknown): void {
  const members = owner as Record<string, unknown>;
  if (rest.length > 0) put(members[name] as object, rest, value);
  else if (value === undefined) delete members[name];
  else members[name] = value;
}
