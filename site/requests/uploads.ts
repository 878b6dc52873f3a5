import type { UploadAnswer, UploadRequest } from "../../contract/studio";
import { needPicture } from "../../kit/need-picture";
import { siteApi } from "./site-api";

const MB = 1_048_576;

/** Stores a picture or a video of the author's and gives its address. */
export async function uploadMedia(file: File): Promise<string> {
  const isVideo = file.type.startsWith("video/");
  if (isVideo && file.size > 30 * MB) throw new Error("视频不能超过 30MB");
  if (!isVideo && file.size > 3 * MB) throw new Error("图片/GIF 不能超过 3MB");
  return upload(file);
}

export async function uploadAudio(file: File): Promise<string> {
  if (file.size > 10 * MB) throw new Error("音频不能超过 10MB");
  return upload(file, "读取失败");
}

/** For whoever looks after the site: anything that its look can be made of. */
export async function uploadFile(file: File): Promise<string> {
  if (file.size > 30 * MB) throw new Error("文件不能超过 30MB");
  return upload(file);
}

export const isVideoUrl = (address: string): boolean =>
  /^data:video\//i.test(address) || /\.(?:mp4|webm|mov)(?:$|[?#])/i.test(address.slice(0, 4096));

async function upload(file: File, failure?: string): Promise<string> {
  await needPicture(file);
  const request: UploadRequest = { data_url: await readDataUrl(file, failure) };
  // Sent again, it does no harm, and nobody has to remember it until then.
  const request_id = crypto.randomUUID();
  return (await siteApi.post<UploadAnswer>("/upload", { ...request, request_id })).url;
}

/** The file as a data address. Fails with the given sentence. */
export const readDataUrl = (file: Blob, failure = "读取文件失败"): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(new Error(failure, { cause: reader.error }));
    reader.readAsDataURL(file);
  });
