import { maxBody } from "../../contract/guest";
import { replaceTexts } from "../../contract/long-texts";
import type { DraftView } from "../../contract/studio";
import { lastChosen } from "../../kit/last-chosen";
import { appSnapshotFields, beginStep, tellFailure, type WorkEditor } from "./work-editor";

/** Where the work has a picture or a sound. */
export interface MediumPlace {
  /** Tells it from the others of the work. */
  name: string;
  read(work: DraftView): string | undefined;
}

/**
 * Stores a file that the author has chosen, and gives its address. Nothing when it couldn't be, of which the page says why, and
 * when something else has been chosen there meanwhile.
 */
export async function takeFile(
  editor: WorkEditor,
  { name, read }: MediumPlace,
  file: File,
  upload: (file: File) => Promise<string>,
): Promise<string | undefined> {
  beginStep(editor);
  try {
    const address = await lastChosen(`${editor.id} ${name}`, upload(file), () => read(editor.state));
    if (address === undefined) return undefined;
    // What isn't in the library yet goes with the next save, which has a limit.
    if (address.length + bytesToSave(editor) > maxBody)
      throw new Error("加上这个文件，作品就大到无法保存了。请先保存已有的素材，或选择小一些的文件。");
    return address;
  } catch (error) {
    tellFailure(editor, error, "上传失败，请重试。");
    return undefined;
  }
}

function bytesToSave({ state: { app, config } }: WorkEditor): number {
  let bytes = 0;
  replaceTexts({ ...appSnapshotFields(app), config }, text => {
    bytes += text.startsWith("data:") ? text.length : 3 * text.length;
    return text;
  });
  return bytes;
}
