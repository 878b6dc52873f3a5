import { expect, test, vi } from "vitest";
import { aiFillAll } from "./assist";
import type { KeptDraft } from "./kept-drafts";
import { editorWith } from "./test-editor";
import {
  declineDraft,
  keepRemembering,
  meetOthers,
  offerLeft,
  openEditor,
  rememberDraft,
  restoreLocalDraft,
  saveWork,
  setAppField,
  setConfigField,
  takeBack,
  type WorkEditor,
} from "./work-editor";

const browser = vi.hoisted(() => ({ drafts: new Map<string, unknown>(), isFull: false, open: [""] }));
vi.mock("../requests/browser-store", () => ({
  browserStore: () => async (_mode: string, ask: (store: object) => { result: unknown } | undefined) => {
    const drafts = new Map(browser.drafts);
    let isRefused = false;
    const asked = ask({
      getAll: () => ({ result: [...drafts.values()] }),
      put(draft: unknown, key: string) {
        isRefused ||= browser.isFull;
        return { result: drafts.set(key, draft) && key };
      },
      delete: (key: string) => ({ result: void drafts.delete(key) }),
    });
    if (isRefused) return undefined;
    browser.drafts = drafts;
    return asked?.result;
  },
}));

vi.stubGlobal("IDBKeyRange", { bound() {} });
vi.stubGlobal("navigator", {
  locks: { query: async () => ({ held: browser.open.map(name => ({ name, mode: "exclusive" })) }) },
});

/** What earlier visits have left: the settings that each of them changed, and what was saved then. */
function leave(visits: [config: object, base?: object][], isFull = false): void {
  const drafts = visits.map(([config, base = {}], at) => {
    const draft: KeptDraft = { words: { app: {}, config }, base: { app: {}, config: base }, key: `${at}`, keptAt: at };
    return [draft.key, draft] as const;
  });
  Object.assign(browser, { drafts: new Map(drafts), isFull, open: [] });
}

/** A service that has these settings, and takes what is saved. */
function store(config: object): { config: object } {
  const { saved } = editorWith(config).state;
  const stored = { ...saved };
  vi.stubGlobal("fetch", async (_path: string, { body }: { body?: string }) => {
    stored.config = { ...stored.config, ...(body && JSON.parse(body).config) };
    return Response.json({ code: 0, data: stored });
  });
  return stored;
}

/** What the author finds on offer. */
async function offered(editor: WorkEditor): Promise<KeptDraft> {
  await offerLeft(editor);
  return editor.state.offer as KeptDraft;
}

test.each([false, true])("words that come back are kept once, also in a browser that is full: %j", async isFull => {
  leave([[{ pre_text: "一个下午" }]], isFull);
  const editor = editorWith({ pre_text: "" });
  await restoreLocalDraft(editor, await offered(editor));
  expect([...browser.drafts.keys()]).toEqual([isFull ? "0" : editor.draftKey]);
});

test("entries that come back stand beside those that were saved since, a corrected one in place of the old", async () => {
  const [gone, tide, lamp, reef, pier, oldLamp] = ["雾", "潮", "灯", "礁", "堤", "旧灯"].map(name => ({ name }));
  leave([[{ world_book: [tide, lamp, reef] }, { world_book: [gone, tide, oldLamp, reef] }]]);
  const editor = editorWith({ world_book: [gone, tide, oldLamp, reef, pier] });
  await restoreLocalDraft(editor, await offered(editor));
  expect(editor.state.config.world_book).toEqual([tide, lamp, reef, pier]);
});

test("unsaved words that give way to a draft are kept, also where it doesn't say what stood there before", async () => {
  leave([[{ pre_text: "先写的" }]]);
  const editor = editorWith({ pre_text: "" });
  const { base: _, ...draft } = await offered(editor);
  setConfigField(editor, "pre_text", "后写的");
  await restoreLocalDraft(editor, draft);
  expect(keptTexts()).toEqual(["先写的", "后写的"]);
  // Whoever takes that back has theirs in the editor again, where they go on with it.
  await takeBack(editor);
  setConfigField(editor, "pre_text", "后写的，写完了");
  await rememberDraft(editor);
  expect(keptTexts()).toEqual(["先写的", "后写的，写完了"]);
  expect(editor.state.offer).toEqual(draft);
});

test("what gives way to the same draft in two windows is kept for each", async () => {
  leave([[{ pre_text: "先写的" }, { pre_text: "" }]]);
  const editors = [editorWith({ pre_text: "" }), editorWith({ pre_text: "" })];
  for (const editor of editors) await offerLeft(editor);
  for (const [at, editor] of editors.entries()) {
    setConfigField(editor, "pre_text", `后写的 ${at}`);
    await restoreLocalDraft(editor, editor.state.offer as KeptDraft);
  }
  expect(keptTexts()).toEqual(["先写的", "先写的", "后写的 0", "后写的 1"]);
});

test("a saved text that gives way to a draft is on offer once that is saved, whatever another window saves meanwhile", async () => {
  leave([[{ pre_text: "先写的" }, { pre_text: "" }]]);
  const stored = store({ pre_text: "存下的", post_text: "" });
  const [here, there] = [editorWith(stored.config), editorWith(stored.config)];
  await restoreLocalDraft(here, await offered(here));
  setConfigField(there, "post_text", "潮");
  for (const editor of [there, here]) expect(await saveWork(editor)).toBe(true);
  expect(stored.config).toMatchObject({ pre_text: "先写的", post_text: "潮" });
  // The other one doesn't know yet that the text isn't there any more.
  await offerLeft(there);
  expect((await offered(editorWith(stored.config))).words.config).toEqual({ pre_text: "存下的" });
});

test("a draft that was saved and taken back is on offer once that is saved, though its author has looked elsewhere", async () => {
  leave([[{ pre_text: "先写的" }, { pre_text: "" }]]);
  const editor = editorWith(store({ pre_text: "存下的" }).config);
  await restoreLocalDraft(editor, await offered(editor));
  await saveWork(editor);
  await takeBack(editor);
  await meetOthers(editor);
  await saveWork(editor);
  expect(editor.state.offer?.words.config).toEqual({ pre_text: "先写的" });
});

test("an older draft that was overlooked is on offer once a newer one has come back", async () => {
  leave([[{ pre_text: "很长的一段" }], [{ post_text: "潮" }]]);
  const editor = editorWith({ pre_text: "", post_text: "" });
  await restoreLocalDraft(editor, await offered(editor));
  await restoreLocalDraft(editor, editor.state.offer as KeptDraft);
  expect(editor.state.config).toMatchObject({ pre_text: "很长的一段", post_text: "潮" });
  expect(editor.state.offer).toBeNull();
});

test("whoever declines a draft keeps the one that another window has left meanwhile", async () => {
  leave([[{ pre_text: "先写的" }]]);
  const editor = editorWith({ pre_text: "" });
  const first = await offered(editor);
  leave([[{ pre_text: "先写的" }], [{ pre_text: "后写的" }]]);
  const second = await offered(editor);
  await declineDraft(editor, first);
  expect([[...browser.drafts.keys()], editor.state.offer]).toEqual([["1"], second]);
});

test("a text that a window would take for saved is on offer only where it is known not to be", async () => {
  leave([[{ pre_text: "存过的" }]]);
  const editor = editorWith({ pre_text: "存过的" });
  setConfigField(editor, "pre_text", "还在写的");
  expect(await offered(editor)).toBeNull();
  expect((await offered(editorWith({ pre_text: "别处存的" }))).words.config).toEqual({ pre_text: "存过的" });
});

test("what another window is writing is left to it", async () => {
  leave([[{ pre_text: "先写的" }], [{ pre_text: "还在写的" }], [{ pre_text: "" }]]);
  browser.open = ["1", "2"];
  const editor = editorWith({ pre_text: "" });
  expect((await offered(editor)).key).toBe("0");
  await declineDraft(editor, await offered(editor));
  expect([editor.state.offer, [...browser.drafts.keys()]]).toEqual([null, ["1", "2"]]);
});

test("of very many visits none is forgotten, and the newest words are on offer that aren't saved by now", async () => {
  leave([...Array(30).keys()].map(visit => [{ pre_text: `${visit}` }]));
  const { saved } = editorWith({ pre_text: "29" }).state;
  vi.stubGlobal("fetch", async () => Response.json({ code: 0, data: saved }));
  const editor = await openEditor("u", "w");
  await offerLeft(editor);
  expect(editor.state.offer?.words.config).toEqual({ pre_text: "28" });
  expect(browser.drafts.size).toBe(29);
});

const keptTexts = () => [...browser.drafts.values()].map(draft => (draft as KeptDraft).words.config.pre_text).sort();

test("what a model writes for an author who has left the editor is on offer when they come back", async () => {
  leave([]);
  const payload = { summary: "岛在消失。" };
  vi.stubGlobal("fetch", async () => Response.json({ code: 0, data: { field: "all", payload } }));
  const editor = editorWith();
  setAppField(editor, "name", "");
  keepRemembering(editor);
  await aiFillAll(editor, "");
  await expect.poll(async () => (await offered(editorWith()))?.words.app.summary).toBe("岛在消失。");
});
