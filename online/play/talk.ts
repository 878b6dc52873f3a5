import { type LibraryRecords, libraryOf } from "../libraries/libraries";
import type { User } from "../readers/people";
import type { Table } from "../requests/call";
import { isListed, suits, type World } from "../worlds/worlds";
import { quoteSpeech, type SpeechRecords, speak, speechModels, transcribe } from "./speech";

type Records = SpeechRecords & LibraryRecords;

/** Characters to talk with, aloud too. Their conversations are those of every world (`play.ts`). */
export const talk: Table<Records> = {
  everybody: {
    "GET /characters": ({ site, user }) => ({
      items: charactersFor(site, user).map(({ id, book, character }) => ({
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

/** Whoever has begun with somebody goes on, also when others don't find them any more, or the reader wouldn't. */
function charactersFor(site: Records, user?: User): World[] {
  const saves = user ? libraryOf(site, user, "shelf").db.saves : [];
  const begun = new Set(saves.filter(save => !save.replicaDeleted).map(save => save.bookId));
  const taken = [...site.withdrawn.values()].filter(({ id }) => begun.has(id) && !site.worlds.has(id));
  return [...site.worlds.values(), ...taken].filter(
    world => world.kind === "character" && (begun.has(world.id) ? suits : isListed)(world, user),
  );
}
