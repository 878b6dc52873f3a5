import type { PageContext } from "./page-context";

/** Adds a record to a list of the library and saves. When the save fails, the record goes again. */
export async function addRecord<Item>({ save }: Pick<PageContext, "save">, list: Item[], item: Item): Promise<void> {
  list.push(item);
  try {
    await save();
  } catch (error) {
    const place = list.indexOf(item);
    if (place >= 0) list.splice(place, 1);
    throw error;
  }
}
