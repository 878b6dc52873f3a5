import type { Draft, Library, Save, Turn } from "../../contract/library";
import { unixSeconds } from "../../contract/unix-time";
import { webId } from "../../service/replica-play-data";
import { playRecordOf } from "../../service/replica-play-records";
import { freshSave } from "../../service/replica-play-saves";
import { shelfEntry } from "../../service/replica-studio-drafts";
import { advance, availableChoices, extend } from "../../story/world-engine";
import { latestTurn } from "../../story/world-scene";
import { characters } from "../content/characters";
import { type ConversationContent, conversations } from "../content/conversations";
import type { User } from "../readers/people";
import { findBegun, type World, type WorldRecords } from "../worlds/worlds";

type Records = WorldRecords & { startedAt: number };

/**
 * What lies in somebody's libraries at the start. It is made when the library is opened, with the same ids each time, though
 * a world may have been taken down by then.
 */

export function earlierSaves(site: Records, user: User): Save[] {
  const talks = characters.flatMap(({ id, talks = [] }) =>
    talks.map(talk => ({ ...talk, reader: "reader", world: id })),
  );
  return [...conversations, ...talks].flatMap((content, place) => {
    const world = content.reader === user.id ? findBegun(site, content.world) : undefined;
    return world ? [playedSave(content, world, `earlier-${place + 1}`, site.startedAt)] : [];
  });
}

const archiveId = (place: number): string => `kept-${place + 1}`;

/** What everybody has put aside before the start. */
export const earlierArchives = conversations.flatMap(({ reader, archive }, place) =>
  archive ? [{ id: archiveId(place), reader, title: archive }] : [],
);

/** Copies of these saves that the reader has put aside. */
export function addEarlierArchives(db: Library): void {
  for (const [place, { archive }] of conversations.entries()) {
    const save = db.saves.find(one => one.id === `earlier-${place + 1}`);
    if (!archive || !save) continue;
    playRecordOf({ db }, save.book).archives.push({
      id: archiveId(place),
      app_id: webId(save.book),
      conversation_id: save.id,
      title: archive,
      created_at: unixSeconds(save.updatedAt),
      author_name: "",
      views: 0,
      like_count: 0,
      char_card: 0,
      source_type: "interactive",
      snapshot: structuredClone(save),
    });
  }
}

const MINUTES_A_TURN = 3;

function playedSave(
  { name, hoursAgo, turns }: ConversationContent,
  { book }: World,
  id: string,
  startedAt: number,
): Save {
  const save: Save = { ...freshSave(book, name), id, replicaIntro: true };
  for (const [action, reply] of turns) {
    const choice = availableChoices(save).find(({ label }) => label === action);
    const turn = choice ? advance(save, choice) : extend(save, action, reply ?? "", "model", latestTurn(save).id);
    turn.replicaQuery = action;
    if (!choice) turn.replicaModel = save.replicaModel = "MiniMax-M2.1";
  }
  const last = (startedAt - hoursAgo * 3600) * 1000;
  const timeOf = (place: number) =>
    new Date(last - (save.turns.length - 1 - place) * MINUTES_A_TURN * 60_000).toISOString();
  save.turns = save.turns.map((turn, place): Turn => ({ ...turn, id: `${id}-${place}`, createdAt: timeOf(place) }));
  return { ...save, createdAt: timeOf(0), updatedAt: timeOf(save.turns.length - 1) };
}

/** The worlds of an author, as if the studio had made and published them. */
export function earlierWorks({ worlds, withdrawn }: Records, user: User): Pick<Library, "books" | "drafts"> {
  const own = [...worlds.values(), ...withdrawn.values()].filter(
    world => world.author_id === user.id && world.kind === "world",
  );
  return {
    books: own.map(({ book }) => structuredClone(book)),
    drafts: own
      .sort((a, b) => b.published_at - a.published_at)
      .map(({ book, published_at }): Draft => {
        const { replicaStudio, ...entry } = shelfEntry(structuredClone(book));
        return {
          ...entry,
          updatedAt: new Date(published_at * 1000).toISOString(),
          replicaStudio: {
            ...replicaStudio,
            shelfBacked: false,
            createdAt: published_at,
            releases: [String(book.version)],
          },
        };
      }),
  };
}
