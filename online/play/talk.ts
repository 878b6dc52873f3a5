import { type LibraryRecords, libraryOf } from "../libraries/libraries";
import type { User } from "../readers/people";
import type { Table } from "../requests/call";
import { isListed, type World } from "../worlds/worlds";
import { quoteSpeech, type SpeechRecords, speak, speechModels, transcribe } from "./speech";

type Records = SpeechRecords & LibraryRecords;

/** Characters to talk with, aloud too. Their conversations are those of every world (`play.ts`). */
export const talk: Table<Records> = {
  everybody: {
    "GET /characters": ({ site, user }) => ({
      items: [...site.worlds.values(), ...(user ? withdrawnFrom(site, user) : [])]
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
  },
  writers: {
    "POST /tts": speak,
    "POST /asr": transcribe,
  },
};

/** What its author has taken back goes on for whoever has begun with it. */
function withdrawnFrom(site: Records, user: User): World[] {
  const { saves } = libraryOf(site, user, "shelf").db;
  const isBegun = ({ id }: World) => saves.some(save => save.bookId === id && !save.replicaDeleted);
  return [...site.withdrawn.values()].filter(world => !site.worlds.has(world.id) && isBegun(world));
}
