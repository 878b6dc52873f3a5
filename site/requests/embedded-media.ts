import { nameOfStoredMedium } from "../../contract/guest";
import { replaceTexts } from "../../contract/long-texts";
import { readDataUrl } from "./uploads";

/**
 * A copy whose pictures and sounds stand in it as data addresses, for files that leave this machine: a path of the
 * library means nothing elsewhere.
 */
export async function withEmbeddedMedia<Value>(value: Value): Promise<Value> {
  const media = new Map<string, Promise<string>>();
  replaceTexts(value, text => {
    if (nameOfStoredMedium(text) && !media.has(text)) media.set(text, dataAddress(text));
    return text;
  });
  const loaded = new Map(
    await Promise.all([...media].map(async ([path, address]): Promise<[string, string]> => [path, await address])),
  );
  return replaceTexts(value, text => loaded.get(text) ?? text);
}

async function dataAddress(path: string): Promise<string> {
  const response = await fetch(path);
  if (!response.ok) throw new Error("一幅图片或一段声音已经不在资料库中，请重新添加。");
  return readDataUrl(await response.blob());
}
