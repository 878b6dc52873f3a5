import { expect, test, vi } from "vitest";
import { maxBody } from "../../contract/guest";
import { editorWith } from "./test-editor";
import { exportWorkConfig, importWorkConfigFile } from "./work-files";

vi.mock("../controls/download", () => ({ download: () => {} }));

test("another work's file leaves this one its mode, and its author unnamed", async () => {
  const own = { source_mode: "simple", source_is_anonymous: true, disable_css_mod: true };
  const editor = editorWith(own);
  const config = { pre_text: "潮", source_mode: "advanced", source_is_anonymous: false, disable_css_mod: false };
  await importWorkConfigFile(editor, new File([JSON.stringify({ config })], "a.json"));
  expect(editor.state.config).toMatchObject({ ...own, pre_text: "潮" });
});

test("a file without settings is refused, in place of being called brought in", async () => {
  const editor = editorWith();
  await importWorkConfigFile(editor, new File(['{"data":{"name":"x"}}'], "a.json"));
  expect(editor.state).toMatchObject({ notice: "", error: expect.stringContaining("需包含 config 对象") });
});

test("whoever keeps a work in a file hears when no studio would take that back", async () => {
  const editor = editorWith({ cg_images: [{ image: "a".repeat(maxBody) }] });
  await exportWorkConfig(editor);
  expect(editor.state.notice).toContain("导入时会被拒绝");
});
