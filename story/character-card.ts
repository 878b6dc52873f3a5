import type { Character, Draft } from "../contract/library";
import { fieldsOf, isRecord, textOf } from "../contract/loose-values";
import { newDraft } from "./author-model";
import { parseJsonFile } from "./json-file";
import { safeImage } from "./package-world";
import { startOf } from "./plain-text";
import { draftOfConfig, MAX_CONFIG_LENGTH } from "./site-config-draft";
import { openingOf } from "./world-engine";

const lead: Character = { id: "lead", name: "未命名角色", description: "", shared: "" };

/** An empty character card: one person and one scene, told freely. */
export function newCard(): Draft {
  const draft = newDraft("未命名角色卡");
  Object.assign(draft.book, {
    catalogKind: "character",
    playerIdentity: "旅人",
    allowRemix: false,
    narration: { mode: "free" },
    suggestedActions: [],
    characters: [{ ...lead }],
    nodes: [
      {
        id: "opening",
        title: "初次相遇",
        text: "",
        choices: [],
        media: [],
        encounters: [lead.id],
        ending: false,
        narration: "free",
      },
    ],
  });
  return draft;
}

/** A card made from its configuration, as the web studio writes it. */
export function importCardConfig(text: unknown): Draft {
  if (typeof text !== "string" || text.length > MAX_CONFIG_LENGTH) throw new Error("角色卡配置应小于 32 MiB。");
  const source = parseJsonFile(text, NO_CARD);
  const isCard = isRecord(source) && (isCardMark(source.char_card) || source.catalogKind === "character");
  if (!isCard) throw new Error(NO_CARD);
  const { book } = draftOfConfig({ ...source, char_card: false, catalogKind: "world" });

  const config = fieldsOf(source.config);
  const description = textOf(config.pre_prompt) || textOf(source.description) || book.summary || "";
  const avatar = source.char_avatar || config.char_avatar;
  const card = newCard();
  Object.assign(book, {
    id: card.book.id,
    catalogKind: "character",
    characters: [
      {
        ...lead,
        name: startOf(textOf(source.char_name) || (book.title.split(" · ")[0] ?? ""), 250),
        description,
        shared: startOf(textOf(source.initial_memory), 4000),
        ...(avatar && safeImage(avatar) ? { avatar } : {}),
        ...(config.char_voice_id ? { voiceURI: startOf(textOf(config.char_voice_id), 1024) } : {}),
      },
    ],
    narration: { mode: "free", style: description },
    allowRemix: false,
  });
  Object.assign(openingOf(book) ?? {}, { encounters: [lead.id], ending: false, narration: "free" });
  return { ...card, book };
}

const isCardMark = (value: unknown): boolean => value === true || value === 1 || value === "1";

const NO_CARD = "请选择网站导出的角色卡配置。";
