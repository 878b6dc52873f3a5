import { isSameTree } from "../../contract/clone-tree";
import { textOf } from "../../contract/loose-values";
import type { StudioConfig } from "../../contract/studio";
import { ask } from "../controls/ask";
import { declaredFolders } from "./lore-folders";
import { setConfig, type WorkEditor } from "./work-editor";

/** Lists of the work whose rows are written one by one. */
type RowList = "quick_commands" | "regex_replaces" | "cg_images" | "knowledge_base" | "workflow" | "world_book";

export type Row<List extends RowList> = StudioConfig[List][number];

export function addRow<List extends RowList>(editor: WorkEditor, list: List, row: Row<List>): void {
  setConfig(editor, { [list]: [...rowsOf(editor, list), row] });
}

/** The other rows stay the same records, so that only this one is drawn anew. */
export function changeRow<List extends RowList>(
  editor: WorkEditor,
  list: List,
  at: number,
  fields: Partial<Row<List>>,
): void {
  const rows = rowsOf(editor, list);
  setConfig(editor, { [list]: rows.with(at, { ...rows[at], ...fields } as Row<List>) });
}

/** What authors put into a row. Its choices come with a new one, and often a name. */
const written = ["name", "content", "prompt", "keywords", "keys", "command", "pattern", "replacement", "image"];

const GIVEN = /^\s*$|^(?:条目|步骤|CG) ?\d+$/;

/** Asks first when there are words in it. False when the row stays, or says something else by then. */
export async function removeRow(editor: WorkEditor, list: RowList, at: number): Promise<boolean> {
  const row: Record<string, unknown> = rowsOf(editor, list)[at] ?? {};
  const name = textOf(row.name ?? row.command);
  const question = `确认删除${name ? `「${name}」` : "这一条"}？写在其中的内容会一起删除。`;
  if (written.some(member => !GIVEN.test(String(row[member] ?? ""))) && !(await ask(question, "删除"))) return false;
  const rows = rowsOf(editor, list);
  // Another window may have removed one above.
  const place = isSameTree(rows[at], row) ? at : rows.findIndex(one => isSameTree(one, row));
  if (place < 0) return false;
  // A folder stays when its last entry goes.
  const folders = list === "world_book" && { world_categories: declaredFolders(editor.state.config) };
  setConfig(editor, { ...folders, [list]: rows.toSpliced(place, 1) });
  return true;
}

const rowsOf = <List extends RowList>({ state }: WorkEditor, list: List): Row<List>[] => state.config[list];
