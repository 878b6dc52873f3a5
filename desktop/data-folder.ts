import { realpathSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";

export const PRODUCT_NAME = "澜庭汐屿";

/** The user's own application-data folder on this system. */
function applicationData(): string {
  if (process.platform === "win32") return process.env.APPDATA || join(homedir(), "AppData", "Roaming");
  if (process.platform === "darwin") return join(homedir(), "Library", "Application Support");
  return process.env.XDG_CONFIG_HOME || join(homedir(), ".config");
}

/** Development builds can keep their data elsewhere; a packaged build never does. */
export function findDataFolder(isPackaged: boolean): string {
  const elsewhere = process.env.LTXY_TEST_PROFILE;
  return elsewhere && !isPackaged ? resolve(elsewhere) : join(applicationData(), PRODUCT_NAME);
}

/** Marks the folder as a personal library, once. Only the real folder of a packaged build is one. */
export function markPersonalLibrary(dataFolder: string, isPackaged: boolean): void {
  const expected = join(applicationData(), PRODUCT_NAME);
  const isExpected = (path: string) => path.toLowerCase() === expected.toLowerCase();
  try {
    if (!isPackaged || !isExpected(dataFolder) || !isExpected(realpathSync(expected))) return;
    writeFileSync(join(dataFolder, ".ltxy-profile-v1"), "studio.lanting.xiyu/profile/v1", { flag: "wx" });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") console.warn("个人库标记未写入。");
  }
}
