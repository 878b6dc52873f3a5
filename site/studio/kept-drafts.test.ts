import { expect, test, vi } from "vitest";
import { type KeptDraft, withOlder } from "./kept-drafts";
import { editorWith } from "./test-editor";
import { restoreDraft, setConfigField } from "./work-editor";

const browser = vi.hoisted(() => ({ drafts: new Map<string, unknown>(), isFull: false }));
vi.mock("../requests/browser-store", () => ({
  browserStore: () => async (_mode: string, ask: (store: object) => { result: unknown } | undefined) =>
    ask({
      get: (key: string) => ({ result: browser.drafts.get(key) }),
      put: (draft: unknown, key: string) =>
        browser.isFull ? undefined : { result: browser.drafts.set(key, draft) && key },
      delete: (key: string) => ({ result: void browser.drafts.delete(key) }),
    })?.result,
}));

vi.stubGlobal("navigator", {
  locks: { request: (_name: string, _wishes: object, hold: (lock: object) => unknown) => hold({}) },
});

test.each([false, true])("words that come back are kept once, also in a browser that is full: %j", async isFull => {
  const offer: KeptDraft = { words: { app: {}, config: { pre_text: "一个下午" } }, key: "earlier", keptAt: 1 };
  browser.drafts = new Map([[offer.key, offer]]);
  browser.isFull = isFull;
  const editor = editorWith({ pre_text: "" });
  editor.state = { ...editor.state, offer };
  await restoreDraft(editor);
  expect([...browser.drafts.keys()]).toEqual([isFull ? offer.key : editor.draftKey]);
});

test("words that stand among newer ones aren't offered any more once those have come back", async () => {
  const earlier: KeptDraft = { words: { app: {}, config: { pre_text: "一个下午" } }, key: "earlier", keptAt: 1 };
  browser.drafts = new Map([[earlier.key, earlier]]);
  browser.isFull = false;
  const bringBack = async (offer: unknown, written: string) => {
    const editor = editorWith({ pre_text: "", post_text: "" });
    setConfigField(editor, "post_text", written);
    editor.state = { ...editor.state, offer: offer as KeptDraft };
    await restoreDraft(editor);
    return editor;
  };
  const { draftKey } = await bringBack(earlier, "潮");
  const last = await bringBack(browser.drafts.get(draftKey), "");
  expect(last.state.offer).toBeNull();
  expect([...browser.drafts.keys()]).toEqual([last.draftKey]);
});

test("an author who never saves, and brings earlier words back on each visit, leaves each draft known once", () => {
  const drafts: KeptDraft[] = [];
  for (let visit = 0; visit < 20; visit++) {
    // The newest has come back, and the one before it is on offer again.
    const passedOver = withOlder(drafts.slice(0, 2));
    drafts.unshift({ words: { app: {}, config: {} }, key: `${visit}`, keptAt: visit, passedOver });
  }
  expect(drafts[0]?.passedOver).toEqual(drafts.slice(1).map(({ key, keptAt }) => ({ key, keptAt })));
});
