import { isRecord } from "../../contract/loose-values";
import type { WorldSummary } from "../../contract/online";

/** Worlds that hang over the water at one time. */
export const REALM_SIZE = 6;
const MOST = 60;

/** The worlds of a list that have a place on the map: each once, and no characters. */
export function filterRealmWorlds(list: readonly unknown[]): WorldSummary[] {
  const worlds = new Map<unknown, WorldSummary>();
  for (const one of list) if (isOnMap(one) && !worlds.has(one.id)) worlds.set(one.id, one);
  return [...worlds.values()].slice(0, MOST);
}

function isOnMap(one: unknown): one is WorldSummary {
  if (!isRecord(one)) return false;
  const { id, name, char_card = 0, source_type, status = "" } = one;
  const isCharacter = ![null, false, 0, "0"].includes(char_card as 0) || source_type === "character";
  const isPublished = [null, "", "published"].includes(status as "");
  return !!id && typeof name === "string" && !!name.trim() && !isCharacter && isPublished;
}
