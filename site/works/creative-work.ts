/*
 * What the pages of creative works share: the catalogue and its works, the review, the workshop and its desk. The records
 * are described in `contract/works.ts`.
 *
 *     creative-work.ts     kinds and their routes, media addresses, fields of a work and how two states differ
 *     work-rows.ts         chapters, pages and scenes as rows: their titles, places and order, and `rebuildContent`
 *     work-pieces.tsx      WorkStatusBadge, IpField, WorkKindTabs, LineageNote, OutlineProposal, IpMobileToolbar,
 *                          NovelWorkshopEntry
 *     ip-dialog.tsx        the dialog of these pages
 *     work-content.tsx     shows a work: WorkContent, NovelReader, MotionComicPlayer
 *     work-picture.tsx     a picture of a work, or what stands there without one
 *     media-token.ts       `useMediaToken`: what opens private pictures
 *     reading-position.ts  where somebody stopped reading
 *     desk-icon.tsx        DeskIcon
 *     novel-import-dialog.tsx, save-to-novel-button.tsx   bring in a manuscript, or what was played
 *
 * `workshopText` of `site/languages/site-texts.ts` translates what the workshop says: its keys are the Chinese texts.
 */

import { isRecord, textOf } from "../../contract/loose-values";
import {
  type CreativeWork,
  type GenerationAction,
  generationActions,
  type PublicWork,
  type QuoteRequest,
  type WorkContent,
  type WorkFields,
  type WorkKind,
} from "../../contract/works";
import { workshopText } from "../languages/site-texts";

/** What people have written runs in its own direction, and nobody translates it. */
export const written = { dir: "auto", translate: "no" } as const;

/** Where works of a kind are shown; below it lies each of them, under its id. */
export const kindRoutes: Record<WorkKind, string> = { novel: "/stories", comic: "/comics", motion_comic: "/dramas" };

/** The kind into which a work of another one can be turned from its own page. */
export const adaptationTargets: Partial<Record<WorkKind, WorkKind>> = {};

const kindLabels: Record<WorkKind, string> = { novel: "小说", comic: "漫画", motion_comic: "漫剧" };

/** In the language of the page. */
export const workKindLabel = (kind: WorkKind): string => workshopText(kindLabels[kind]);

/** What the desk shows of a work. */
export type DeskView = "writing" | "outline" | "canvas" | "preview" | "board" | "edit";

const deskViews: Record<WorkKind, DeskView> = { novel: "writing", comic: "board", motion_comic: "edit" };

export const defaultDeskView = (kind: WorkKind): DeskView => deskViews[kind];

/** Members that JSON can't hold drop out. */
export const cloneJson = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value)) as Value;

/** One row that is still to be filled. */
export function emptyWorkContent(kind: WorkKind): WorkContent {
  const picture = { caption: "", image_url: "" };
  if (kind === "novel") return { chapters: [{ title: "", text: "" }] };
  if (kind === "comic") return { pages: [{ ...picture, prompt: "" }] };
  return { scenes: [{ ...picture, audio_url: "", video_url: "", duration: 5, camera: "zoom_in" }] };
}

/** What its author can change; with it a work is saved. */
export const editableWorkFields = (work: CreativeWork): WorkFields => ({
  version: work.version ?? work.draft_version,
  title: work.title ?? "",
  summary: work.summary ?? "",
  cover: work.cover ?? "",
  language: work.language ?? "zh-Hans",
  allow_derivatives: !!work.allow_derivatives,
  content: work.content ?? emptyWorkContent(work.kind),
});

/** Lays what was changed between two states of a work over a third, such as what the service has made of it meanwhile. */
export function changedWorkFields(before: CreativeWork, after: CreativeWork, base: CreativeWork): CreativeWork {
  const [old, now] = [editableWorkFields(before), editableWorkFields(after)];
  const changed = Object.entries(now).filter(
    ([name, value]) => name !== "version" && JSON.stringify(value) !== JSON.stringify(old[name as keyof WorkFields]),
  );
  return { ...base, ...Object.fromEntries(changed) };
}

interface GenerationOptions {
  source_chapter_index?: number;
}

/** Asks what it would cost to let a model do something for the work. */
export function generationPayload(
  work: Pick<CreativeWork, "id" | "version" | "kind">,
  action: GenerationAction | "storyboard",
  index: number | undefined,
  prompt: string,
  model?: string,
  sourceChapterIndex?: number,
  options: GenerationOptions = {},
): Omit<QuoteRequest, "action"> & { action: string } & GenerationOptions {
  const payload = { work_id: work.id, version: work.version, action, index: index ?? 0, prompt, model };
  if (action !== "storyboard" || work.kind !== "comic") return payload;
  return { ...payload, index: 0, source_chapter_index: options.source_chapter_index ?? sourceChapterIndex ?? 0 };
}

/** What a job makes. */
export function jobMediaType(action: string): "text" | "image" | "voice" | undefined {
  if (action === "image" || action === "voice") return action;
  return [...generationActions, "storyboard"].includes(action) ? "text" : undefined;
}

/** `t` is the page's own. */
export function jobActionLabel(action: string, t: (key: string) => string): string {
  if (action === "plan") return workshopText("AI 制作方案");
  if (action === "draft") return workshopText("起草章节");
  return t(`ip.action.${action}`);
}

/** The area of character chat, which is no world. */
const CHARACTER_CHAT = "xiyu";

/** Whether a world, or something played in one, may become a novel. Characters to talk with may not. */
export function isInteractiveSource(source: unknown, expectedId?: unknown): boolean {
  if (!isRecord(source)) return false;
  const id = textOf(source.app_id ?? source.id);
  if (!id || id === CHARACTER_CHAT || (textOf(expectedId) && id !== textOf(expectedId))) return false;
  const { source_type, char_card } = source;
  if (source_type && source_type !== "interactive") return false;
  if (["true", "1"].includes(textOf(char_card))) return false;
  return source_type === "interactive" || ["false", "0"].includes(textOf(char_card));
}

/**
 * The address under which a page may load a picture, sound or film of a work; empty for what it may not. The token opens
 * private ones, and goes nowhere else.
 */
export function ipMediaUrl(address: unknown, token = ""): string {
  const written = textOf(address).trim();
  if (!/^(?:https?:\/\/|\/(?!\/))/i.test(written)) return "";
  if (!URL.canParse(written, location.origin)) return "";
  const url = new URL(written, location.origin);
  if (!token || url.origin !== location.origin || !url.pathname.startsWith("/uploads/ip-")) return written;
  url.searchParams.set("ip_access", token);
  return `${url.pathname}${url.search}`;
}

/** Under this key a tab keeps what isn't saved of a work. */
export const ipDraftKey = (userId: string, workId: string): string =>
  `ltxy-ip-draft-v1:${encodeURIComponent(userId)}:${encodeURIComponent(workId)}`;

/** As much of a work as is needed to show it. */
export type ShownWork = Pick<CreativeWork, "id" | "kind" | "content"> &
  Partial<Pick<PublicWork, "language" | "revision_id"> & Pick<CreativeWork, "published_revision_id">>;
