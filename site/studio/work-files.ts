import { maxBody } from "../../contract/guest";
import type { SiteConfig } from "../../contract/library";
import { type Fields, isRecord, textOf } from "../../contract/loose-values";
import { readSiteConfig } from "../../contract/site-config";
import type { StudioConfig } from "../../contract/studio";
import { readText } from "../../contract/text-encoding";
import { withEmbeddedMedia } from "../../story/embedded-media";
import { parseJsonFile } from "../../story/json-file";
import { fileName } from "../../story/plain-text";
import { siteConfigErrors } from "../../story/site-config-schema";
import { download } from "../controls/download";
import { change } from "../controls/store";
import { filled } from "./assist";
import type { Words } from "./kept-drafts";
import { beginStep, replaceWords, tellFailure, type WorkEditor } from "./work-editor";

/** Lets the author keep the work's settings, as they stand in the editor, with its pictures and sounds. */
export async function exportWorkConfig(editor: WorkEditor): Promise<void> {
  const { app, config } = editor.state;
  beginStep(editor);
  try {
    const file = await withEmbeddedMedia({
      name: app.name,
      summary: app.summary,
      description: app.description,
      mode: app.mode,
      char_card: !!app.char_card,
      char_name: app.char_name,
      initial_memory: app.initial_memory,
      cover: app.cover,
      lang: app.lang,
      tags: app.tags.map(tag => tag.name),
      tip_goal: app.tip_goal,
      config,
    });
    const blob = new Blob([JSON.stringify(file, null, 2)], { type: "application/json" });
    download(`${fileName(app.name)}-config.json`, blob);
    if (blob.size > maxBody)
      change(editor, { notice: "配置超过 44 MiB，导入时会被拒绝。请换用较小的图片，或分享世界书。" });
  } catch (error) {
    tellFailure(editor, error, "素材读取失败，请重试。");
  }
}

/** What the file says of the work comes into the editor; what it doesn't say stays. The author saves it. */
export const importWorkConfigFile = (editor: WorkEditor, file: File): Promise<void> =>
  importJson(editor, file, "配置已导入，请点击「保存」生效", source => {
    if (!isRecord(source)) throw new Error("文件内容应为作品配置。");
    const [name, summary, description] = [source.name, source.summary, source.description].map(textOf);
    // A card's file has the portrait beside its settings.
    const portrait = editor.state.app.char_card ? filled({ char_avatar: textOf(source.char_avatar) }) : {};
    return {
      app: filled({ name, summary, description }),
      config: { ...playSettings(settingsIn(source)), ...portrait },
    };
  });

/** Mode, readers and rights in a file are those of the work it was made from. The one in the editor has its own. */
const playSettings = (config: Partial<StudioConfig>): Partial<StudioConfig> =>
  Object.fromEntries(Object.entries(config).filter(([key]) => !key.startsWith("source_") && key !== "disable_css_mod"));

/** Puts a file of the author's into the editor. Why one is refused stands above the work. */
export async function importJson(
  editor: WorkEditor,
  file: File,
  notice: string,
  read: (content: unknown) => Words,
): Promise<void> {
  try {
    const text = await readText(file);
    replaceWords(editor, read(readJson(text)), "文件已导入。");
    change(editor, { notice, error: "" });
  } catch (error) {
    change(editor, { error: `导入失败：${error instanceof Error ? error.message : "文件无法读取。"}`, notice: "" });
  }
}

/** The settings in such a file. Pages rely on the kind of each member. */
export function settingsIn({ config }: Fields): Partial<StudioConfig> {
  // Without any, another file would come in as an empty work, or change nothing.
  if (!isRecord(config)) throw new Error("请选择创作页导出的作品配置，需包含 config 对象。");
  const errors = siteConfigErrors(config);
  if (errors.length > 0) throw new Error(errors.join(""));
  return readSiteConfig(config as SiteConfig);
}

export const readJson = (text: string): unknown => parseJsonFile(text, "内容不是有效的 JSON。");
