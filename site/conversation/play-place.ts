import type { Conversation } from "../../contract/play";

/**
 * With what a conversation is held: a world from the shelf, a draft as its author tries it out, or a character. They differ
 * in what their requests carry, in where the page keeps its marks, and in what it offers, and all of that is asked here.
 */
export interface PlayPlace {
  /** The id in the page's address. That of the work itself can be another. */
  id: string;
  isPreview: boolean;
  /** Somebody to talk with. */
  isCharacter?: boolean;
}

export const readPlace = (id: string, query: URLSearchParams): PlayPlace => ({
  id,
  isPreview: query.get("preview") === "draft",
});

/** What the page's address brings along for the input. */
export const readWords = (query: URLSearchParams): string => query.get("q") ?? "";

export function withoutWords(query: URLSearchParams): URLSearchParams {
  const rest = new URLSearchParams(query);
  rest.delete("q");
  return rest;
}

/** What every request about conversations, messages and settings carries. */
export const placeFields = ({ isPreview }: PlayPlace): { preview?: "draft" } => (isPreview ? { preview: "draft" } : {});

/** The conversations of a draft belong to the version that they were begun with. */
export function inPreviewScope({ isPreview }: PlayPlace, conversation: Conversation, version?: number): boolean {
  if (!isPreview) return conversation.preview !== "draft";
  return conversation.preview === "draft" && (!version || Number(conversation.preview_version) === version);
}

/** Where the page remembers the conversation that it opens next time. */
export function playConversationKey({ id, isPreview, isCharacter }: PlayPlace, version?: number): string {
  if (isCharacter) return `bm_xy_conv_${id}`;
  return isPreview ? `bm_play_preview_conv_${id}_v${version || "latest"}` : `bm_play_conv_${id}`;
}

/** All characters speak with one model; each world can have its own. */
export const modelKey = ({ id, isPreview, isCharacter }: PlayPlace): string =>
  isCharacter ? "bm_xiyu_model" : `${isPreview ? "bm_preview_model_" : "bm_play_model_"}${id}`;

/** Set once the author's form has been filled in or passed over. */
export const introKey = ({ id }: PlayPlace, conversationId: string): string => `bm_play_intro_${id}_${conversationId}`;

/** What stands on the sheet before the first turn, from its beginning until it has been taken over or passed. */
export const sheetKey = ({ id }: PlayPlace, conversationId: string): string => `bm_play_sheet_${id}_${conversationId}`;

/** What has been typed and not sent. */
export const lineKey = ({ id }: PlayPlace, conversationId: string): string => `bm_play_line_${id}_${conversationId}`;

/** The same in earlier versions, which would show the marks of this one as they are. */
export const draftKey = ({ id }: PlayPlace, conversationId: string): string => `bm_play_draft_${id}_${conversationId}`;

/** The request for a reply that is being written, until its end is known here. */
export const replyKey = ({ id }: PlayPlace, conversationId: string): string => `bm_play_reply_${id}_${conversationId}`;

/** Messages that were being rewritten, as their editors had them. */
export const editKey = ({ id }: PlayPlace, conversationId: string): string => `bm_play_edit_${id}_${conversationId}`;
