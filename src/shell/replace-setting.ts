import type { PageContext } from "./page-context";

/**
 * Replaces one member of the settings and saves. When the save fails, the old value comes back, unless somebody else
 * has replaced it meanwhile.
 */
export async function replaceSetting(
  { db: { settings }, save }: Pick<PageContext, "db" | "save">,
  name: string,
  value: unknown,
): Promise<void> {
  const before = settings[name];
  settings[name] = value;
  try {
    await save();
  } catch (error) {
    if (settings[name] === value) {
      if (before === undefined) delete settings[name];
      else settings[name] = before;
    }
    throw error;
  }
}
