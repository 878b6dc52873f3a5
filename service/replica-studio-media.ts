import { isBase64, readDataAddress } from "../contract/data-address";
import { nameOfStoredMedium } from "../contract/guest";
import type { Book, Settings } from "../contract/library";
import { type Fields, fieldsOf, isRecords, textOf } from "../contract/loose-values";
import type { LibraryImage, PlayDay, StudioVoice, UploadAnswer } from "../contract/studio";
import { unixNow } from "../contract/unix-time";
import { systemVoices } from "../kit/system-voices";
import { isImageReference } from "../story/author-model";
import { withEmbeddedMedia } from "../story/embedded-media";
import { uid } from "../story/package-world";
import { startOf } from "../story/plain-text";
import { latestBooks } from "../story/world-engine";
import { webPath } from "./replica-studio-views";
import type { ServiceContext } from "./service-request";

type Context = Pick<ServiceContext, "db" | "writes" | "loadMedium">;

/** A picture that the author has brought in, as the settings keep it, newest first. */
interface Upload {
  id: string;
  kind: "image";
  url: string;
  prompt: string;
  size: string;
  created_at: number;
}

const UPLOADS = "replicaStudioMedia";
const HIDDEN_IMAGES = "replicaHiddenImages";
const HIDDEN_VOICES = "replicaHiddenVoices";
const STORED_VOICES = "replicaStudioVoices";
const MOST_IMAGES = 200;

const MIB = 1024 * 1024;
const limits: Record<UploadAnswer["kind"], number> = { image: 3 * MIB, audio: 10 * MIB, video: 30 * MIB };
const uploadTypes = /^(image\/(?:png|jpeg|jpg|webp|gif)|audio\/(?:mpeg|mp3)|video\/(?:mp4|webm))$/;
const properTypes = new Map([
  ["image/jpg", "image/jpeg"],
  ["audio/mp3", "audio/mpeg"],
]);

const uploadsIn = (settings: Settings): Upload[] =>
  isRecords(settings[UPLOADS]) ? (settings[UPLOADS] as unknown as Upload[]) : [];

const textsIn = (settings: Settings, name: string): string[] => {
  const value = settings[name];
  return Array.isArray(value) ? value.filter(one => typeof one === "string") : [];
};

/** The pictures that an author can choose from: their own uploads, then those of all works. */
export function library({ db }: Pick<Context, "db">): LibraryImage[] {
  const hidden = new Set(textsIn(db.settings, HIDDEN_IMAGES));
  const listed = new Map<string, LibraryImage>();
  const list = (image: LibraryImage) => {
    if (image.url && !hidden.has(image.id) && !listed.has(image.url)) listed.set(image.url, image);
  };
  for (const { id, url, prompt, size, created_at } of uploadsIn(db.settings))
    list({ id, url, prompt, model: "本地导入", cost: 0, size, created_at });
  for (const book of [...db.drafts.map(draft => draft.book), ...latestBooks(db.books)]) {
    if (listed.size >= MOST_IMAGES) break;
    for (const [name, url, prompt] of picturesIn(book))
      if (isImageReference(url))
        list({
          id: `book-${book.id}-${name}`,
          url: webPath(url),
          prompt,
          model: "作品素材",
          cost: 0,
          size: "",
          created_at: 0,
        });
  }
  return [...listed.values()].slice(0, MOST_IMAGES);
}

const picturesIn = (book: Book): [name: string, url: unknown, prompt: string][] => [
  ["cover", book.cover, `${book.title} · 封面`],
  ...(book.assets ?? []).map(({ id, name, data }): [string, string, string] => [id, data, `${book.title} · ${name}`]),
  ...book.characters.map(({ id, name, avatar }): [string, unknown, string] => [
    `${id}-portrait`,
    avatar,
    `${name} · 头像`,
  ]),
];

/** Takes a picture off the list: an upload goes, one of a work is only hidden. */
export function removeImage({ db, writes }: Context, id: string): Promise<void> {
  return writes.turn(async writes => {
    const uploads = uploadsIn(db.settings);
    const kept = uploads.filter(upload => upload.id !== id);
    if (kept.length < uploads.length) await writes.setSetting(UPLOADS, kept);
    else await hide(db.settings, writes, HIDDEN_IMAGES, id);
  });
}

async function hide(settings: Settings, writes: Context["writes"], name: string, id: string): Promise<void> {
  const hidden = textsIn(settings, name);
  if (!hidden.includes(id)) await writes.setSetting(name, [...hidden, id]);
}

/** Takes a file in as a data address. Pictures stay in the library, so that other works can use them too. */
export async function upload(
  { db, writes, loadMedium }: Context,
  body: Fields,
  mustBeImage: boolean,
): Promise<UploadAnswer> {
  const file = fieldsOf(body.file);
  const given = textOf(body.data_url || file.data);
  const medium = readDataAddress(await withEmbeddedMedia(given, loadMedium));
  if (mustBeImage && !medium?.type.startsWith("image/")) throw new Error("请选择图片文件。");
  if (!medium || !uploadTypes.test(medium.type))
    throw new Error("请选择 PNG、JPEG、WebP、GIF、MP3、MP4 或 WebM 文件。");
  const { type, base64 } = medium;
  const kind = type.split("/")[0] as UploadAnswer["kind"];
  const size = (base64.length * 3) / 4 - (/=*$/.exec(base64.slice(-2))?.[0].length ?? 0);
  if (size > limits[kind]) throw new Error(`素材大小超过 ${limits[kind] / MIB} MiB。`);
  if (base64.length % 4 !== 0 || !isBase64(base64)) throw new Error("文件内容不完整，请重新选择。");
  const url = nameOfStoredMedium(given) ? given : `data:${properTypes.get(type) ?? type};base64,${base64}`;
  if (kind !== "image") return { url, kind };

  const image: Upload = {
    id: uid("upload"),
    kind,
    url,
    prompt: startOf(textOf(body.name) || textOf(file.name) || "导入图片", 250),
    size: `${Math.ceil(size / 1024)} KiB`,
    created_at: unixNow(),
  };
  await writes.turn(async writes => {
    const uploads = uploadsIn(db.settings);
    if (!uploads.some(one => one.url === url)) await writes.setSetting(UPLOADS, [image, ...uploads]);
  });
  // Once it is stored, its path stands there.
  return { url: image.url, kind };
}

const STATISTIC_MS = 14 * 86_400_000;

/** How often a work was played on each of the last days. */
export function interests({ db }: Pick<Context, "db">, bookId: string): PlayDay[] {
  const from = Date.now() - STATISTIC_MS;
  const days = new Map<string, number>();
  for (const save of db.saves) {
    if (save.bookId !== bookId) continue;
    for (const { action, createdAt } of save.turns) {
      const time = action ? Date.parse(createdAt) : Number.NaN;
      if (!(time >= from)) continue;
      const day = new Date(time).toISOString().slice(0, 10);
      days.set(day, (days.get(day) ?? 0) + 1);
    }
  }
  return [...days].sort(([a], [b]) => (a < b ? 1 : -1)).map(([d, cnt]) => ({ d, cnt, cost: 0 }));
}

export function voices({ db }: Pick<Context, "db">): StudioVoice[] {
  const hidden = new Set(textsIn(db.settings, HIDDEN_VOICES));
  const stored = isRecords(db.settings[STORED_VOICES]) ? (db.settings[STORED_VOICES] as unknown as StudioVoice[]) : [];
  const known = new Set(stored.map(voice => voice.voice_id));
  const own = systemVoices()
    .filter(voice => !known.has(voice.voiceURI))
    .map(({ voiceURI, name, lang }) => ({
      voice_id: voiceURI,
      name,
      kind: "本机",
      lang,
      trial_url: "",
      created_at: 0,
    }));
  return [...stored, ...own].filter(voice => !hidden.has(voice.voice_id));
}

export const hideVoice = ({ db, writes }: Context, id: string): Promise<void> =>
  writes.turn(writes => hide(db.settings, writes, HIDDEN_VOICES, startOf(id, 1024)));
