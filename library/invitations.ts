import type { Bond, Save } from "../contract/library";
import type { SharedScene } from "../contract/play";
import type { PageContext } from "../kit/page-context";
import { invite, sceneMemories, withScenes } from "../story/world-engine";

/** Takes somebody met in a save along. Who has been taken along already comes back, out of the archive too. */
export function inviteFrom(
  { db, writes }: Pick<PageContext, "db" | "writes">,
  save: Save,
  characterId: string,
  independent = false,
  scenes?: SharedScene[],
): Promise<Bond> {
  return writes.turn(async writes => {
    const archived = new Map(db.bonds.map(bond => [bond, bond.archived]));
    const bond = invite([...db.bonds], save, characterId, independent, scenes);
    if (!archived.has(bond)) return writes.insert(db.bonds, bond);
    bond.archived = archived.get(bond);
    // Another window may have been quicker.
    const memories = withScenes(bond.memories, sceneMemories(save, bond.character, scenes ?? []));
    await writes.change(bond, { archived: false, memories });
    return bond;
  });
}
