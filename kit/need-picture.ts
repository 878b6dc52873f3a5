import { pictureTypes } from "../contract/media-path";

/** Refuses a file that isn't the picture that its name says: it would take the place of another one, and show nothing. */
export async function needPicture<Chosen extends Blob>(
  file: Chosen,
  failure = "这张图片无法读取，请换一张。",
): Promise<Chosen> {
  if (!pictureTypes.includes(file.type)) return file;
  try {
    (await createImageBitmap(file)).close();
  } catch (cause) {
    throw new Error(failure, { cause });
  }
  return file;
}
