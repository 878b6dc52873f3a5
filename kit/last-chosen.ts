import { nameOfStoredMedium } from "../contract/guest";
import { sha256 } from "../story/media-bytes";

/** The newest file that is on its way to each place. */
const awaited = new Map<string, Promise<unknown>>();

/**
 * What was chosen last wins, not what arrives last. Gives a file once it is there, or nothing when another one has been chosen
 * for the same place since, or something else stands there: an address that was typed, a picture of the library, or none.
 */
export async function lastChosen<Arrived>(
  /** Names the place, wherever it is drawn. */
  place: string,
  file: Promise<Arrived>,
  /** What stands there, unless it comes from files alone. */
  read: () => string | undefined = () => "",
): Promise<Arrived | undefined> {
  const before = read() ?? "";
  awaited.set(place, file);
  const [answer] = await Promise.allSettled([file]);
  const isNewest = awaited.get(place) === file;
  if (isNewest) awaited.delete(place);
  if (!isNewest || !(await isSameMedium(before, read() ?? ""))) return undefined;
  if (answer.status === "rejected") throw answer.reason;
  return answer.value;
}

/** A file that has been saved meanwhile has its path there instead. */
const isSameMedium = async (before: string, now: string): Promise<boolean> =>
  now === before ||
  (before.startsWith("data:") && nameOfStoredMedium(now) === (await sha256(new TextEncoder().encode(before))));
