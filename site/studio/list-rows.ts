import { textOf } from "../../contract/loose-values";
import type { StudioConfig } from "../../contract/studio";
import { rowKey, textOfRow, withRow, written } from "../../kit/row-keys";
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
  row: Row<List>,
  fields: Partial<Row<List>>,
): void {
  setConfig(editor, { [list]: withRow(rowsOf(editor, list), row, fields) });
}

const GIVEN = /^\s*$|^(?:条目|步骤|CG) ?\d+$/;

/** Asks first when there are words in it. The row stays when it says something else by then. */
export async function removeRow<List extends RowList>(editor: WorkEditor, list: List, row: Row<List>): Promise<void> {
  const name = textOf(row.name ?? row.command);
  const question = `确认删除${name ? `「${name}」` : "这一条"}？写在其中的内容会一起删除。`;
  if (written.some(member => !GIVEN.test(String(row[member] ?? ""))) && !(await ask(question, "删除"))) return;
  const isMeant = (one: Row<List>) => rowKey(one) === rowKey(row) && textOfRow(one) === textOfRow(row);
  // A folder stays when its last entry goes.
  const folders = list === "world_book" && { world_categories: declaredFolders(editor.state.config) };
  setConfig(editor, { ...folders, [list]: rowsOf(editor, list).filter(one => !isMeant(one)) });
}

const rowsOf = <List extends RowList>({ state }: WorkEditor, list: List): Row<List>[] => state.config[list];
