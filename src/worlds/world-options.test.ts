// @vitest-environment happy-dom
// @vitest-environment-options { "settings": { "enableIframePageLoading": true } }
import { beforeEach, expect, test, vi } from "vitest";
import type { Book, Choice, Flags, Library, Save } from "../../contract/library";
import type { PageContext } from "../../kit/page-context";
import { talkThrough } from "../../kit/test-frame";
import { createWrites } from "../../library/writes";
import { smallBook, smallSave } from "../../story/fixtures";
import { choiceReason, prefs, readOptions, registerPerson, startDialog, statePanels } from "./world-options";

const reasons: [requires: Choice["requires"], flags: Flags, reason: string][] = [
  [undefined, {}, ""],
  ["ticket", {}, "需要：渡票"],
  [["ticket", "lamp", "toString"], { lamp: true }, "需要：渡票、toString"],
  [{ ticket: true, lamp: false, coins: 3 }, { lamp: true, coins: "3" }, "渡票：需达成、lamp：需未达成、coins：3"],
  [{ ticket: true, lamp: true }, { ticket: true }, "lamp：需达成"],
];
test.each(reasons)("a choice that asks for %j with %j", (requires, flags, reason) =>
  expect(choiceReason({ label: "", to: "", requires }, flags, { ticket: "渡票" })).toBe(reason),
);

test("panels show what the current turn knows", () => {
  const items = ["ticket", "lamp", "coins", "constructor"].map(key => ({ key, label: key }));
  const save = smallSave([{ flags: { ticket: true, lamp: false, coins: 3 } }], {
    book: smallBook({ panels: [{ title: "随身物品", items }] }),
  });
  expect(
    statePanels(save)
      .toString()
      .replace(/<[^>]*>|\s/g, ""),
  ).toBe("随身物品ticket已获得lamp未获得coins3constructor尚无记录");
});

const quotes: [name: string, quote: string, failure: string][] = [
  ["阿满", "阿满推开门", ""],
  ["阿满", "阿满推开门。\n\n林苇在窗边", ""],
  ["阿满", "推开门", "出场片段须"],
  ["阿满", "阿满走了", "出场片段须"],
  ["  ", "阿满推开门", "出场片段须"],
  ["林苇", "林苇在窗边", "作者已经为这名角色指定"],
];
test.each(quotes)("%s, by the words “%s”", (name, quote, failure) => {
  const save = smallSave(["阿满推开门。\n　　林苇在窗边。"]);
  const register = () => registerPerson(save, "turn-0", name, quote, "掌灯人");
  if (failure) {
    expect(register).toThrow(failure);
    expect(save.localCharacters).toBeUndefined();
  } else {
    expect(register()).toBe(register());
    expect(save.localCharacters).toHaveLength(1);
    expect(save.turns[0]?.encounters).toHaveLength(1);
  }
});

let saves: Save[];
const write = vi.fn(async () => {});
const context = () => {
  const settings = {
    connections: [
      { id: "a", name: "甲", model: "m1" },
      { id: "b", name: "", model: "m2" },
    ],
  };
  const db = { saves, settings } as unknown as Library;
  return {
    db,
    writes: createWrites(db, write),
    save: write,
    toast: vi.fn(),
    api: { createWidget: async () => "about:blank", closeWidget: async () => true },
  } as unknown as PageContext;
};
beforeEach(() => {
  saves = [];
  document.body.replaceChildren();
  vi.clearAllMocks();
});

const control = (name: string) => document.querySelector(`[name="${name}"]`) as HTMLInputElement;
const submit = async () => {
  document.querySelector("form")?.dispatchEvent(new Event("submit", { cancelable: true }));
  await vi.waitFor(() => expect(document.querySelector<HTMLButtonElement>("[type=submit]")?.disabled).not.toBe(true));
};
const alertText = () => document.querySelector("dialog [role=alert]")?.textContent;
const withForm = (changes: Partial<Book> = {}) =>
  smallBook({
    identityFields: [
      { id: "f1", label: "姓名", sourceKey: "name", required: true },
      { id: "f2", label: "性别", sourceKey: "role_gender", options: ["女", "男"] },
    ],
    siteConfig: { form_html: "<input name=name>", pre_chat_form: [{ key: "name", placeholder: "怎么称呼" }] },
    ...changes,
  });

test("a new save starts where its player says, under the next number", async () => {
  const openings = [
    { nodeId: "lamp", label: "灯塔" },
    { nodeId: "gone", label: "旧章" },
  ];
  const book = smallBook({ openingMode: "select", openings });
  saves = [smallSave(), smallSave(), smallSave([""], { parent: { saveId: "save", turnId: "turn-0", name: "" } })];
  const open = vi.fn();
  startDialog(context(), book, open);
  expect(control("name").value).toBe("雾港 · 第 3 周目");
  expect(control("opening").textContent).toBe("灯塔");
  await submit();
  const save = saves.at(-1) as Save;
  expect(save.turns[0]?.nodeId).toBe("lamp");
  expect(open).toHaveBeenCalledWith(save.id);
});

test("a save that can't be stored isn't kept, and the dialog stays", async () => {
  write.mockRejectedValueOnce(new Error("磁盘已满"));
  startDialog(context(), smallBook(), vi.fn());
  await submit();
  expect(saves).toHaveLength(0);
  expect(alertText()).toBe("磁盘已满");
  expect(control("name")).not.toBeNull();
});

test("required answers can only be skipped on purpose", async () => {
  startDialog(context(), withForm(), vi.fn());
  expect(control("field-0").placeholder).toBe("怎么称呼");
  await submit();
  expect(alertText()).toBe("请填写所有必填身份项目");
  const skip = document.querySelector<HTMLElement>(".wr-skip");
  skip?.click();
  skip?.click();
  await vi.waitFor(() => expect(document.querySelector("dialog")).toBeNull());
  expect(saves).toHaveLength(1);
});

test("what the author's opening asked for fills the form and goes into the save", async () => {
  startDialog(context(), withForm(), vi.fn());
  document.querySelector<HTMLElement>("[data-act=widget]")?.click();
  await vi.waitFor(() => expect(document.querySelector("iframe")).not.toBeNull());
  const say = talkThrough(document.querySelector("iframe")?.contentWindow);
  const fields = { player_name: " 阿澄 ", gender: "其他", 年龄: 17 };
  const state = { step: "2" };
  for (const data of [
    { action: "fields", fields },
    { action: "state", state },
  ])
    say({ type: "ltxy-widget", ...data });
  document.querySelector<HTMLElement>("[data-act=apply]")?.click();
  await vi.waitFor(() => expect(control("identity").value).toBe("阿澄"));
  expect([control("field-0").value, control("field-1").value]).toEqual(["阿澄", ""]);
  await submit();
  expect(saves[0]).toMatchObject({
    input: "player_name：阿澄\ngender：其他\n年龄：17",
    widgetStates: { opening: state },
  });
  expect(saves[0]?.identityFields?.map(({ label, value }) => label + value)).toContain("年龄17");
});

test("reading preferences keep numbers as numbers and forget what is emptied", async () => {
  const save = smallSave([""], {
    book: smallBook({ siteConfig: { memory_limit: 8 }, allowedModels: ["m2"] }),
    playOptions: { top_p: 0.5, temperature: 1 },
  });
  const ctx = context();
  readOptions(ctx, save, vi.fn());
  expect(control("memory").placeholder).toBe("8");
  expect(control("model").textContent).toBe("使用轮回默认模型m2");
  control("size").value = "20";
  control("choices").value = "0";
  control("top_p").value = "";
  control("max_tokens").value = "9000";
  expect(control("max_tokens").checkValidity()).toBe(false);
  control("max_tokens").value = "900";
  await submit();
  expect(prefs(ctx, "harbour")).toMatchObject({ size: 20, line: 1.9, hideChoices: true, stream: "live", model: "" });
  expect(save.playOptions).toEqual({ temperature: 1, max_tokens: 900 });
});
