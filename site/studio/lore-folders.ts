import type { WorkConfig } from "../../contract/site-config";
import { loreCategory, loreGroups, UNSORTED } from "./lore";

const MOST_FOLDERS = 2000;

/** Every folder but the first one, which is always there. Named in the settings, a folder stays when it is empty. */
export const declaredFolders = (config: WorkConfig): string[] => loreGroups(config).filter(name => name !== UNSORTED);

export type FolderOperation = "new" | "rename" | "remove";

/** The settings after a folder was made, renamed or removed. Entries of a removed one go to the first folder. */
export function changeLoreGroup(
  config: WorkConfig,
  operation: FolderOperation,
  from: string,
  name: string,
): Pick<WorkConfig, "world_book" | "world_categories"> {
  const folders = loreGroups(config);
  const target = operation === "remove" ? UNSORTED : name.trim();
  if (!target) throw new Error("请输入分类名称。");
  if (operation !== "new" && (from === UNSORTED || !folders.includes(from)))
    throw new Error("请选择要修改的自建分类。");
  if (operation !== "remove" && folders.includes(target) && !(operation === "rename" && target === from))
    throw new Error("已有同名分类。");
  const next = operation === "new" ? [...folders, target] : folders.map(folder => (folder === from ? target : folder));
  const world_categories = [...new Set(next)].filter(folder => folder !== UNSORTED);
  if (world_categories.length > MOST_FOLDERS) throw new Error("最多可以保存 2000 个世界书分类。");
  const world_book = config.world_book ?? [];
  return {
    world_categories,
    world_book:
      operation === "new"
        ? world_book
        : world_book.map(row => (loreCategory(row) === from ? { ...row, category: target } : row)),
  };
}
