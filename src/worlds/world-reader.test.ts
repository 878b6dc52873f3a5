// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import type { ChatRequest } from "../../contract/chat";
import type { Book, Library, Save } from "../../contract/library";
import { html } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { pressOnce } from "../../kit/press-once";
import { createWrites } from "../../library/writes";
import { runTurn } from "../../service/replica-play-jobs";
import { smallBook, smallSave } from "../../story/fixtures";
import { extend, startSave } from "../../story/world-engine";
import { renderReader } from "./world-reader";
import { worlds } from "./worlds";

let ctx: PageContext;
let asked: ChatRequest;
let answer: { resolve(text: string): void; reject(error: unknown): void };
const toast = vi.fn();
const write = vi.fn(async () => {});
const openSettings = vi.fn();

beforeEach(() => {
  vi.clearAllMocks();
  document.body.replaceChildren(document.createElement("div"));
  const chat = (request: ChatRequest) => {
    asked = request;
    return new Promise<string>((resolve, reject) => {
      answer = { resolve, reject };
      request.signal?.addEventListener("abort", () => reject(new DOMException("已停止", "AbortError")));
    });
  };
  const db = { saves: [], bonds: [], settings: { connections: [{ id: "a", model: "m" }] } } as unknown as Library;
  ctx = {
    db,
    writes: createWrites(db, write),
    root: document.body.firstElementChild as HTMLElement,
    save: write,
    toast,
    openSettings,
    icon: () => html``,
    api: { chat, onFullscreen() {}, fullscreen: async () => false },
  } as unknown as PageContext;
});

/** A quay from which one can board a boat or act freely; the save isn't drawn by anybody else. */
function open(save: Save = startSave(smallBook(), "甲", "旅人")): Save {
  if (!ctx.db.saves.includes(save)) ctx.db.saves.push(save);
  const read = (id: string) => void open(ctx.db.saves.find(one => one.id === id));
  const own = ctx;
  const redraw = () => renderReader(own, save, nav);
  const nav = { shelf: () => ctx.root.replaceChildren(), read, redraw };
  redraw();
  return save;
}

const find = <Kind extends HTMLElement>(selector: string) => document.querySelector(selector) as Kind | null;
const press = async (act: string, id = "") => {
  find(`[data-act=${act}]${id && `[data-id="${id}"]`}`)?.click();
  await vi.waitFor(() => {});
};
const draft = () => find<HTMLTextAreaElement>(".wr-draft textarea") as HTMLTextAreaElement;
const type = (text: string, field = draft()) => {
  field.value = text;
  field.dispatchEvent(new Event("input", { bubbles: true }));
};
const fill = (name: string, text: string) => {
  (document.querySelector(`dialog [name=${name}]`) as HTMLInputElement).value = text;
};
const submit = async () => {
  find("dialog form")?.dispatchEvent(new Event("submit", { cancelable: true }));
  await new Promise(resolve => setTimeout(resolve));
};
const drawn = () => new Promise(resolve => requestAnimationFrame(resolve));
const story = () => [...document.querySelectorAll(".wr-turn:not([hidden]) > .wr-prose")].map(one => one.textContent);

test("a choice plays its turn; the second click of a double click plays nothing", async () => {
  const save = open(
    startSave(
      smallBook({ nodes: [{ id: "quay", title: "码头", text: "雾。", choices: [{ label: "等", to: "quay" }] }] }),
      "甲",
      "旅人",
    ),
  );
  pressOnce();
  for (const detail of [1, 2]) {
    for (const type of ["mousedown", "click"])
      find("[data-act=choose]")?.dispatchEvent(new MouseEvent(type, { bubbles: true, detail }));
    await vi.waitFor(() => {});
  }
  expect(save.turns.map(({ action }) => action)).toEqual(["", "等"]);
  expect(save.turns).toHaveLength(2);
  expect(write).toHaveBeenCalled();
});

test("words that wait in the draft stay there when a choice is played", async () => {
  const save = open();
  type("先看看缆绳");
  await press("choose", "0");
  expect([save.turns.length, save.input]).toEqual([2, "先看看缆绳"]);
});

test("a continuation is shown as it arrives, and becomes a turn", async () => {
  const save = open();
  type("  点灯 ");
  const field = draft();
  await press("generate");
  expect(asked.messages.at(-1)?.content).toBe("点灯");
  expect([field.readOnly, field.value]).toEqual([true, "  点灯 "]);
  asked.onChunk?.("灯亮了。\n雾");
  asked.onChunk?.("退了。");
  await drawn();
  expect(story().at(-1)).toBe("灯亮了。雾退了。");
  expect(save.responseDraft).toEqual({ turnId: save.turns[0]?.id, action: "点灯", text: "灯亮了。\n雾退了。" });
  await press("choose", "0");
  expect(save.turns).toHaveLength(1);
  answer.resolve("灯亮了。\n雾退了。");
  await vi.waitFor(() => expect(save.turns).toHaveLength(2));
  await vi.waitFor(() => expect(draft()).toBe(field));
  expect([field.readOnly, field.value, save.responseDraft]).toEqual([false, "", undefined]);
  expect(story()).toEqual(["闻舟把一件蓑衣递给你。", "灯亮了。雾退了。"]);
});

test("a reply is counted among the saves, also when their reader has gone back there before it came", async () => {
  ctx.db.books = [];
  ctx.db.saves.push(startSave(smallBook(), "甲", "旅人"));
  worlds(ctx);
  await press("saves-tab");
  await press("readLocal");
  type("点灯");
  await press("generate");
  await press("shelf");
  const row = () => find(".wr-saves .ui-line")?.textContent;
  expect(row()).toContain("1 回合");
  answer.resolve("灯亮了。");
  await vi.waitFor(() => expect(row()).toContain("2 回合"));
});

test("what a stopped continuation left can be finished by hand or cleared", async () => {
  const save = open();
  type("点灯");
  await press("generate");
  asked.onChunk?.("\n\n");
  await press("stop");
  await vi.waitFor(() => expect(find("[data-act=stop]")).toBeNull());
  expect(find("[data-act=discard]")).toBeNull();
  await press("generate");
  asked.onChunk?.("灯亮了");
  await press("stop");
  await vi.waitFor(() => expect(find("[data-act=discard]")).not.toBeNull());
  expect([story().at(-1), draft().value, toast.mock.calls]).toEqual(["灯亮了", "点灯", []]);
  await press("hand");
  expect(find<HTMLTextAreaElement>("dialog [name=result]")?.value).toBe("灯亮了");
  fill("result", "灯亮了，又灭了。");
  await submit();
  expect(save.turns.at(-1)).toMatchObject({ action: "点灯", text: "灯亮了，又灭了。", kind: "handwritten" });
  expect(find("[data-act=discard]")).toBeNull();
});

test("what is written by hand is kept word by word until it is played, also when the story has gone on", async () => {
  const save = open();
  const result = () => find<HTMLTextAreaElement>("dialog [name=result]") as HTMLTextAreaElement;
  const close = () => find<HTMLDialogElement>("dialog")?.close();
  type("点灯");
  await press("hand");
  const text = "灯亮了。".repeat(5000);
  type(text, result());
  expect(save.handwritten).toEqual({ action: "点灯", text });
  close();
  extend(save, "等", "天亮了。", "model", save.turns[0]?.id);
  open(save);
  await press("hand");
  expect([result().value, result().maxLength]).toEqual([text, -1]);
  await submit();
  expect(save.turns.at(-1)).toMatchObject({ action: "点灯", text, kind: "handwritten" });
  expect(save).not.toHaveProperty("handwritten");
});

test("a reply goes on arriving while its reader is closed, and is refused when the story has moved on", async () => {
  const save = open();
  type("点灯");
  await press("generate");
  await press("shelf");
  asked.onChunk?.("灯");
  open(save);
  expect(story().at(-1)).toBe("灯");
  extend(save, "等", "天亮了。", "handwritten", save.turns[0]?.id);
  answer.resolve("灯亮了。");
  await vi.waitFor(() => expect(toast).toHaveBeenCalledWith("存档已改变，本次续写未提交", "error"));
  expect(save.turns.map(({ text }) => text)).toEqual(["闻舟把一件蓑衣递给你。", "天亮了。"]);
});

test("nothing is played behind a scene that has passed, and every word waits for the next one", async () => {
  const save = open();
  const playElsewhere = () => extend(save, "等", "天亮了。", "handwritten", save.turns.at(-1)?.id);
  for (const act of ["choose", "generate", "hand"]) {
    playElsewhere();
    type("点灯");
    await press(act);
    expect(toast).toHaveBeenLastCalledWith("存档已改变，请重新选择行动", "error");
    expect([draft().value, story().length]).toEqual(["点灯", save.turns.length]);
  }
  await press("hand");
  fill("result", "灯亮了。");
  playElsewhere();
  await submit();
  expect(find("dialog [role=alert]")?.textContent).toBe("存档已改变，本次续写未提交");
  expect(find("dialog .wr-source .wr-prose")?.textContent).toBe("天亮了。");
  await submit();
  expect([save.turns.at(-1)?.text, find("dialog")]).toEqual(["灯亮了。", null]);

  type("点灯");
  await press("hand");
  fill("result", "灯亮了。");
  playElsewhere();
  await submit();
  find<HTMLDialogElement>("dialog")?.close();
  await press("hand");
  expect(find<HTMLTextAreaElement>("dialog [name=result]")?.value).toBe("灯亮了。");

  const { length } = save.turns;
  const stop = new AbortController();
  const playing = runTurn(save, stop.signal, () => new Promise(done => stop.signal.addEventListener("abort", done)));
  const refusal = "本会话已经在生成，请等待或停止后重试。";
  await submit();
  expect(find("dialog [role=alert]")?.textContent).toBe(refusal);
  find<HTMLDialogElement>("dialog")?.close();
  await press("choose");
  await press("generate");
  await vi.waitFor(() => expect(toast.mock.calls.filter(([message]) => message === refusal)).toHaveLength(2));
  expect([save.turns.length, save.input]).toEqual([length, "点灯"]);
  stop.abort();
  await playing;
});

test("nothing is written into a conversation that its own window has deleted", async () => {
  const save = open();
  await press("hand");
  fill("action", "点灯");
  fill("result", "灯亮了。");
  save.replicaDeleted = true;
  await submit();
  expect(find("dialog [role=alert]")?.textContent).toBe("存档已移除。");
  expect([save.turns.length, find<HTMLTextAreaElement>("dialog [name=result]")?.value]).toEqual([1, "灯亮了。"]);
});

test("nothing is sent without a model, without words, or with a word that the author refuses", async () => {
  const save = open(startSave(smallBook({ siteConfig: { banned_words: ["火"] } }), "甲", "旅人"));
  await press("generate");
  expect(toast).toHaveBeenLastCalledWith("先写下你想尝试的行动", "error");
  type("放火");
  await press("generate");
  await vi.waitFor(() => expect(toast).toHaveBeenLastCalledWith("该行动包含本作品的屏蔽词，请调整后再试。", "error"));
  expect([save.input, draft().value]).toEqual(["放火", "放火"]);
  ctx.db.settings.connections = [];
  open(save);
  expect(find("[data-act=generate]")?.textContent).toBe("连接模型");
  await press("generate");
  expect(openSettings).toHaveBeenCalledWith("models");
});

const siteBook = (changes: Partial<Book> = {}) =>
  smallBook({
    source: { id: "1", title: "雾港" },
    siteConfig: { quick_commands: [{ command: "状态", content: "查看状态" }] },
    ...changes,
  });

test("ready-made words are sent at once, but never over a draft", async () => {
  const save = open(startSave(siteBook(), "甲", "旅人"));
  type("先等等");
  await press("command", "0");
  expect(save.input).toBe("先等等\n查看状态");
  type("长".repeat(7999));
  await press("command", "0");
  expect(toast).toHaveBeenCalledWith("输入已达到字数上限。", "error");
  type("");
  await press("command", "0");
  await vi.waitFor(() => expect(asked.messages.at(-1)?.content).toContain("查看状态"));
});

test("in books from the web site Enter sends, except while a word is being composed", async () => {
  open(startSave(siteBook(), "甲", "旅人"));
  type("点灯");
  const enter = (init: KeyboardEventInit) => {
    const event = new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true, ...init });
    draft().dispatchEvent(event);
    return event.defaultPrevented;
  };
  expect([enter({ isComposing: true }), enter({ shiftKey: true }), draft().readOnly]).toEqual([false, false, false]);
  expect([enter({}), draft().readOnly]).toEqual([true, true]);
});

test("a checkpoint that can't be stored isn't kept", async () => {
  const save = open();
  for (const [failure, count] of [
    [new Error("磁盘已满"), 0],
    [null, 1],
  ] as const) {
    if (failure) write.mockRejectedValueOnce(failure);
    await press("check");
    await submit();
    expect(save.checkpoints).toHaveLength(count);
    find<HTMLDialogElement>("dialog")?.close();
  }
});

test("a turn is replayed on a branch, with a new action or another choice", async () => {
  const save = open();
  extend(save, "等", "天亮了。", "handwritten", save.turns[0]?.id);
  const turnId = save.turns[1]?.id ?? "";
  open(save);
  await press("tab", "history");
  expect(document.querySelectorAll("[data-act=replay]")).toHaveLength(1);
  await press("replay", turnId);
  expect(find<HTMLTextAreaElement>("dialog [name=action]")?.value).toBe("等");
  fill("action", "喊他");
  await submit();
  expect(ctx.db.saves[1]).toMatchObject({ name: "甲 · 重演", input: "喊他", turns: [save.turns[0]] });
  expect(draft().value).toBe("喊他");

  const written = open(startSave(smallBook({ narration: { mode: "choice" } }), "乙", "旅人"));
  await press("choose", "0");
  await press("tab", "history");
  await press("replay", written.turns[1]?.id);
  write.mockRejectedValueOnce(new Error("磁盘已满"));
  await submit();
  expect(ctx.db.saves).toHaveLength(3);
  await submit();
  expect(ctx.db.saves[3]?.turns.map(({ action }) => action)).toEqual(["", "上船"]);
});

test("history is searched by text and by number, and opens at its end", async () => {
  const turns = Array.from({ length: 120 }, (_, index) => `${index === 7 ? "灯塔" : "雾"}`);
  open(smallSave(turns));
  await press("tab", "history");
  const rows = () => [...document.querySelectorAll(".rt-turn")].map(row => row.getAttribute("data-turn-id"));
  expect([rows().length, rows().at(-1)]).toEqual([20, "turn-119"]);
  const search = find<HTMLInputElement>("[type=search]") as HTMLInputElement;
  type("灯塔", search as unknown as HTMLTextAreaElement);
  expect(rows()).toEqual(["turn-7"]);
  type("119", search as unknown as HTMLTextAreaElement);
  expect(rows()).toEqual(["turn-118"]);
  type("", search as unknown as HTMLTextAreaElement);
  expect(rows().at(-1)).toBe("turn-119");
});

test("an archived bond is restored by inviting once more", async () => {
  const save = open();
  await press("tab", "people");
  ctx.openBond = vi.fn();
  ctx.db.settings.connections = [];
  await press("invite", "wen");
  await submit();
  expect(ctx.db.bonds).toHaveLength(1);
  const [bond] = ctx.db.bonds;
  if (bond) bond.archived = true;
  open(save);
  expect(find("[data-act=invite]")?.textContent).toBe("打开聊天");
  await press("invite", "wen");
  await expect.poll(() => vi.mocked(ctx.openBond).mock.calls).toHaveLength(2);
  expect([ctx.db.bonds.length, bond?.archived]).toEqual([1, false]);
});

test("older turns come in eights, and only the newest are drawn at first", async () => {
  open(smallSave(Array.from({ length: 20 }, () => "雾。")));
  expect([...document.querySelectorAll("[data-act=tab]")].map(tab => tab.getAttribute("aria-pressed"))).toEqual([
    "true",
    "false",
    "false",
  ]);
  const shown = () => [document.querySelectorAll("[data-session-turn]").length, !!find("[data-act=older]")];
  expect(shown()).toEqual([8, true]);
  await press("older");
  expect(shown()).toEqual([16, true]);
  await press("older");
  expect(shown()).toEqual([20, false]);
});

test("a reply shows its state as named values, and its widget as a button, and reads so when it is looked at again", async () => {
  const reply = "<p>门开了。</p>\n【状态】体力：3｜良好\n```html\n<button>门铃</button>\n```";
  open(smallSave(["雾。", reply]));
  expect(story()).toEqual(["雾。", "门开了。"]);
  const states = (place: string) =>
    [...document.querySelectorAll(`${place} .wr-state dl > div`)].map(row => row.textContent);
  expect(states(".wr-turn")).toEqual(["体力3", "状态良好"]);
  expect(find("[data-act=replyWidget]")?.dataset.id).toBe("turn-1:0");
  await press("tab", "history");
  await press("review", "turn-1");
  expect([find("dialog .wr-prose")?.textContent, states("dialog")]).toEqual(["门开了。", ["体力3", "状态良好"]]);
});

test("slow display rules change the replies and leave the draft alone", async () => {
  const rules = [{ display_only: true, pattern: "雾+", replacement: "霾" }];
  class Thread {
    onmessage: ((event: object) => void) | null = null;
    postMessage = ({ text }: { text: string }) =>
      setTimeout(() => this.onmessage?.({ data: text.replace(/雾+/g, "霾") }));
    terminate() {}
  }
  vi.stubGlobal("Worker", Thread);
  open(smallSave(["雾雾。", "走。"], { book: smallBook({ siteConfig: { regex_replaces: rules } }) }));
  const field = draft();
  field.focus();
  type("写到一");
  expect(story()).toEqual(["雾雾。", "走。"]);
  await vi.waitFor(() => expect(story()).toEqual(["霾。", "走。"]));
  expect([document.activeElement, field.isConnected, field.value]).toEqual([field, true, "写到一"]);
});
