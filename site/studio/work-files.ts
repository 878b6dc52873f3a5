import { nameOfStoredMedium } from "../../contract/guest";
import { replaceTexts } from "../../contract/long-texts";
import { type Fields, isRecord, textOf } from "../../contract/loose-values";
import type { StudioConfig } from "../../contract/studio";
import { siteConfigErrors } from "../../src/story/author-site-schema";
import { download, fileName } from "../core/download";
import { change } from "../core/store";
import { readDataUrl } from "../core/uploads";
import { tellFailure, type WorkEditor } from "./work-editor";

/** Lets the author keep the work's settings, as they stand on the desk, with its pictures and sounds. */
export async function exportWorkConfig(editor: WorkEditor): Promise<void> {
  const { app, config } = editor.state;
  try {
    const file = await withMedia({
      name: app.name,
      summary: app.summary,
      description: app.description,
      mode: app.mode,
      char_card: !!app.char_card,
      cover: app.cover,
      config,
    });
    const text = JSON.stringify(file, null, 2);
    download(`${fileName(app.name)}-config.json`, new Blob([text], { type: "application/json" }));
  } catch (error) {
    tellFailure(editor, error, "素材读取失败，请重试。");
  }
}

/** Elsewhere the paths of this library lead nowhere. */
async function withMedia<Value>(value: Value): Promise<Value> {
  const media = new Map<string, string>();
  replaceTexts(value, text => {
    if (nameOfStoredMedium(text)) media.set(text, "");
    return text;
  });
  for (const path of media.keys()) {
    const response = await fetch(path);
    if (!response.ok) throw new Error("一幅图片或一段声音已经不在资料库中，请重新添加。");
    media.set(path, await readDataUrl(await response.blob()));
  }
  return replaceTexts(value, text => media.get(text) ?? text);
}

/** What the file says of the work comes onto the desk; what it doesn't say stays. The author saves it. */
export async function importWorkConfigFile(editor: WorkEditor, file: File): Promise<void> {
  try {
    const source: unknown = readJson(await file.text());
    if (!isRecord(source)) throw new Error("文件内容应为作品配置。");
    const config = settingsIn(source);
    const { app } = editor.state;
    change(editor, {
      app: {
        ...app,
        name: textOf(source.name) || app.name,
        summary: textOf(source.summary) || app.summary,
        description: textOf(source.description) || app.description,
      },
      config: { ...editor.state.config, ...config } as StudioConfig,
      notice: "配置已导入，请点击「保存」生效",
      error: "",
    });
  } catch (error) {
    change(editor, { error: `导入失败：${error instanceof Error ? error.message : "文件无法读取。"}` });
  }
}

/** The settings in such a file, which may have none. */
export function settingsIn(source: Fields): Partial<StudioConfig> {
  const config = source.config ?? {};
  const errors = isRecord(config) ? siteConfigErrors(config) : ["作品配置应为对象。"];
  if (errors.length > 0) throw new Error(errors.join(""));
  return config as Partial<StudioConfig>;
}

export function readJson(text: string): unknown {
  try {
    return JSON.parse(text.replace(/^\uFEFF/, ""));
  } catch (cause) {
    throw new Error("内容不是有效的 JSON。", { cause });
  }
}
