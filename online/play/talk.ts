import type { Table } from "../requests/call";
import { isListed, type WorldRecords } from "../worlds/worlds";
import { quoteSpeech, type SpeechRecords, speak, speechModels, transcribe } from "./speech";

type Records = SpeechRecords & WorldRecords;

/** Characters to talk with, aloud too. Their conversations are those of every world (`play.ts`). */
export const talk: Table<Records> = {
  everybody: {
    "GET /characters": ({ site, user }) => ({
      items: [...site.worlds.values()]
        .filter(world => world.kind === "character" && isListed(world, user))
        .map(({ id, book, character }) => ({
          id,
          name: book.title,
          summary: book.summary ?? "",
          char_avatar: character?.avatar ?? "",
          char_voice_id: character?.voice ?? "",
          tags: book.tags ?? [],
          cover: (book.cover ?? "").replace(/^\.\//, "/"),
        })),
    }),
    "GET /voice/models": ({ site }) => ({ models: speechModels(site) }),
  },
  users: {
    "POST /tts/quote": quoteSpeech,
    "POST /tts": speak,
    "POST /asr": transcribe,
  },
};
