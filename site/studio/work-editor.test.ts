import { expect, test, vi } from "vitest";
import type { WorkChange } from "../../contract/studio";
import { editorWith } from "./test-editor";
import { hasChanges, saveWork, setConfigField } from "./work-editor";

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
  expect(hasChanges(editor.state)).toBe(false);
});
