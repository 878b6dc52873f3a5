import type { Save } from "../contract/library";
import type { Meeting } from "../story/replica-relationships";
import { encountersIn } from "../story/world-engine";

/** Turns that are searched for people before the page goes on. */
export const turnsAtOnce = 40;

/** Everybody met in a save. A long one is searched in pieces; the engine remembers what it has read of each turn. */
export async function findMeetings(save: Save): Promise<Meeting[]> {
  for (let from = 0; save.turns.length > turnsAtOnce && from < save.turns.length; from += turnsAtOnce) {
    await new Promise(resolve => setTimeout(resolve));
    const turns = save.turns.slice(from, from + turnsAtOnce);
    encountersIn({ ...save, turns, replicaOpening: from === 0 ? save.replicaOpening : undefined });
  }
  return encountersIn(save);
}
