import type { SiteCharacter } from "../../contract/online";
import { playConversationKey } from "../conversation/play-place";
import { createPlay, type Manner, type Play, type PlayState } from "../conversation/play-state";
import { postExperienceEvent } from "../requests/experiences";
import { recall, remember } from "../requests/page-memory";
import { streamWithRecovery } from "../requests/stream-recovery";

/** Somebody who has been chosen, and the conversations with them. */
export interface Talk {
  character: SiteCharacter;
  play: Play;
}

const manner: Manner = {
  stream: streamWithRecovery,
  again: "（重新生成上一条回复）",
  broken: "生成失败，请重试",
  opensAt: "end",
  isFollowed: true,
};

const LAST_CHARACTER = "bm_xiyu_last_character";

export const lastCharacter = (): string | null => recall(LAST_CHARACTER);

/** A named conversation is the one that opens, if the reader has it with this character. */
export function beginTalk(character: SiteCharacter, isGuest: boolean, conversation = ""): Talk {
  const play = createPlay({ id: character.id, isPreview: false, isCharacter: true }, isGuest, manner);
  if (conversation) remember(playConversationKey(play.place), conversation);
  remember(LAST_CHARACTER, character.id);
  postExperienceEvent("chat", "choose", character.id);
  return { character, play };
}

/** The sign-in leads back to whoever was chosen. */
export const pathOfTalk = ({ character }: Talk): string => `/xiyu?character=${encodeURIComponent(character.id)}`;

export const isPicture = (avatar: string): boolean => /^(?:\/|http|data:image\/)/.test(avatar);

/** By their providers, in the order of the list; what an operator has added stands last and in no group. */
export function modelGroups(models: PlayState["models"]): { name: string; models: PlayState["models"] }[] {
  const of = (provider: string) => models.filter(one => one.provider === provider);
  return [
    { name: "MiniMax 系列", models: of("minimax") },
    { name: "DeepSeek 系列", models: of("deepseek") },
    { name: "", models: models.filter(one => !["minimax", "deepseek"].includes(one.provider)) },
  ].filter(group => group.models.length > 0);
}
