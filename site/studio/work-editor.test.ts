import { expect, test, vi } from "vitest";
import type { WorkChange } from "../../contract/studio";
import { sendFormAssistMessage } from "./form-assist";
import { editorWith } from "./test-editor";
import { isDirty, meetOthers, reopen, replaceWords, saveWork, setConfigField, takeBack } from "./work-editor";

test("a save that is asked for during another one holds what was written since", async () => {
  vi.spyOn(console, "error").mockReturnValue(); // nothing is kept here
  const editor = editorWith({ pre_text: "" });
  const saved: unknown[] = [];
  let answer = () => {};
  vi.stubGlobal("fetch", async (_path: string, { body }: { body: string }) => {
    const { config } = JSON.parse(body) as WorkChange;
    saved.push(config);
    if (saved.length === 1) await new Promise<void>(done => (answer = done));
    return Response.json({
      code: 0,
      data: { ...editor.state.saved, config: { ...editor.state.saved.config, ...config } },
    });
  });
  setConfigField(editor, "pre_text", "潮");
  const first = saveWork(editor);
  await vi.waitFor(() => expect(saved).toHaveLength(1));
  setConfigField(editor, "pre_text", "潮水");
  const others = [saveWork(editor), saveWork(editor)];
  answer();
  expect(await Promise.all([first, ...others])).toEqual([false, true, true]);
  expect(saved).toEqual([{ pre_text: "潮" }, { pre_text: "潮水" }]);
  expect(isDirty(editor.state)).toBe(false);
});

test("a save gets through while somebody else writes on in the same work", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const editor = editorWith({ pre_text: "" });
  let stored = editor.state.saved;
  const named = (name: string) => ({ ...stored, app: { ...stored.app, name, draft_version: stored.app.name.length } });
  vi.stubGlobal("fetch", async (_path: string, { body }: { body?: string }) => {
    const { config, expected_version } = JSON.parse(body ?? "{}") as WorkChange;
    if (body && stored.app.name.length < 5) stored = named(`${stored.app.name}一`);
    if (body && expected_version !== stored.app.draft_version)
      return Response.json({ code: 409, msg: "另一窗口已保存修改" });
    stored = { ...stored, config: { ...stored.config, ...config } };
    return Response.json({ code: 0, data: stored });
  });
  setConfigField(editor, "pre_text", "潮");
  expect(await saveWork(editor)).toBe(true);
  expect(stored).toMatchObject({ app: { name: "雾港一一一" }, config: { pre_text: "潮" } });
});

test("what was on its way when its author left a work is there for whoever has come back", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const editor = editorWith({ pre_text: "" });
  const { draftKey } = editor;
  let answer = () => {};
  vi.stubGlobal("fetch", async (path: string) => {
    if (!path.endsWith("ai-chat")) return Response.json({ code: 0, data: editor.state.saved });
    await new Promise<void>(done => (answer = done));
    return Response.json({ code: 0, data: { reply: "好了", update: { form_html: "<p>姓名</p>" } } });
  });
  setConfigField(editor, "pre_text", "没保存的");
  const talking = sendFormAssistMessage(editor, { state: { text: "问姓名" }, listeners: new Set() });
  await reopen(editor);
  // That is on offer.
  expect(editor.state.config.pre_text).toBe("");
  expect(editor.draftKey).not.toBe(draftKey);
  answer();
  await talking;
  expect(editor.state.formTalk.messages.map(one => one.content)).toEqual(["问姓名", "好了"]);
});

test("a model's texts can go back after a look at the preview, but not out of a work in which they don't stand", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const editor = editorWith({ pre_text: "自己写的" });
  let stored = editor.state.saved;
  vi.stubGlobal("fetch", async (_path: string, { body }: { body?: string }) => {
    if (body) stored = { ...stored, config: { ...stored.config, ...JSON.parse(body).config } };
    return Response.json({ code: 0, data: stored });
  });
  const replace = (pre_text: string) => replaceWords(editor, { app: {}, config: { pre_text } }, "已填入。");
  replace("模型写的");
  // Nothing gives way to the same once more, and a step back that did nothing would be none.
  replace("模型写的");
  await saveWork(editor);
  await reopen(editor);
  await takeBack(editor);
  expect(editor.state.config.pre_text).toBe("自己写的");
  replace("没保存的");
  await reopen(editor);
  expect([editor.state.config.pre_text, editor.state.replaced]).toEqual(["模型写的", []]);
});

test("what a file has brought without anything in it is nothing to save", () =>
  expect(isDirty(editorWith({ theme: null }).state)).toBe(false));

test("a text that was put into an empty field and saved is gone once its author has taken that back and saved again", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const editor = editorWith();
  vi.stubGlobal("fetch", async (_path: string, { body }: { body: string }) => {
    const { app, config } = editor.state.saved;
    const data = { app, config: { ...config, ...(JSON.parse(body) as WorkChange).config } };
    return Response.json({ code: 0, data });
  });
  replaceWords(editor, { app: {}, config: { pre_text: "模型写的", bgm_autoplay: true } }, "已填入。");
  await saveWork(editor);
  await takeBack(editor);
  await saveWork(editor);
  expect(editor.state.config).toMatchObject({ pre_text: "", bgm_autoplay: false });
});

test("an author hears that their work was deleted elsewhere, but not that a look at it got no answer", async () => {
  const editor = editorWith();
  vi.stubGlobal("fetch", () => Promise.reject(new TypeError("Failed to fetch")));
  await meetOthers(editor);
  expect([editor.state.error, editor.state.isGone]).toEqual(["", false]);
  vi.stubGlobal("fetch", async () => Response.json({ code: 404, msg: "作品不存在或已删除。" }));
  await meetOthers(editor);
  expect([editor.state.error, editor.state.isGone]).toEqual(["作品不存在或已删除。", true]);
});

test("whoever saves a work that was deleted elsewhere isn't told that a draft of it would stay, unless it is there again", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const editor = editorWith({ pre_text: "" });
  const { saved } = editor.state;
  setConfigField(editor, "pre_text", "潮");
  vi.stubGlobal("fetch", async () => Response.json({ code: 404, msg: "作品不存在或已删除。" }));
  await saveWork(editor);
  expect(editor.state.isGone).toBe(true);
  vi.stubGlobal("fetch", async () => Response.json({ code: 0, data: saved }));
  await meetOthers(editor);
  expect(editor.state.isGone).toBe(false);
});

test("an author whose save got no answer writes on in the same text, and saves it", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const editor = editorWith({ pre_text: "" });
  let stored = editor.state.saved;
  /** A save arrives before the connection breaks. */
  let requests = 0;
  vi.stubGlobal("fetch", async (_path: string, { body }: { body?: string }) => {
    const isBroken = ++requests < 5;
    if (isBroken && requests > 1) throw new TypeError("Failed to fetch");
    const { config, expected_version } = JSON.parse(body ?? "{}") as WorkChange;
    if (body && expected_version !== stored.app.draft_version)
      return Response.json({ code: 400, msg: "另一窗口已保存修改" });
    if (body) {
      const draft_version = (stored.app.draft_version ?? 1) + 1;
      stored = { app: { ...stored.app, draft_version }, config: { ...stored.config, ...config } };
    }
    if (isBroken) throw new TypeError("Failed to fetch");
    return Response.json({ code: 0, data: stored });
  });
  const saved = [];
  for (const text of ["潮", "潮水", "潮水退去"]) {
    setConfigField(editor, "pre_text", text);
    saved.push(await saveWork(editor));
  }
  expect(saved).toEqual([false, false, true]);
  expect(stored.config.pre_text).toBe("潮水退去");
});

test.each(["was refused", "got no answer"])(
  "whoever comes back to a work doesn't write over another window's text because a save of the same %s before",
  async failure => {
    vi.spyOn(console, "error").mockReturnValue();
    let isBroken = failure === "got no answer";
    const editor = editorWith({ pre_text: "" });
    let stored = editor.state.saved;
    const store = (config: object) => {
      const draft_version = (stored.app.draft_version ?? 1) + 1;
      stored = { app: { ...stored.app, draft_version }, config: { ...stored.config, ...config } };
    };
    vi.stubGlobal("fetch", async (_path: string, { body }: { body?: string }) => {
      if (isBroken) throw new TypeError("Failed to fetch");
      const { config, expected_version } = JSON.parse(body ?? "{}") as WorkChange;
      if (body && expected_version !== stored.app.draft_version)
        return Response.json({ code: 400, msg: "另一窗口已保存修改" });
      if (config) store(config);
      return Response.json({ code: 0, data: stored });
    });
    const save = (pre_text: string) => {
      setConfigField(editor, "pre_text", pre_text);
      return saveWork(editor);
    };
    store({ pre_text: "雾" });
    expect(await save("潮")).toBe(false);
    isBroken = false;
    await reopen(editor);
    // It was on offer there.
    store({ pre_text: "潮" });
    expect(await save("灯")).toBe(false);
    expect(stored.config.pre_text).toBe("潮");
  },
);
