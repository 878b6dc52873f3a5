import type { StudioConfig } from "../../contract/studio";
import { setConfig, type WorkEditor } from "./work-editor";

/** Lists of the work whose rows are written one by one. */
type RowList = "quick_commands" | "regex_replaces" | "cg_images";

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

export function removeRow(editor: WorkEditor, list: RowList, at: number): void {
  setConfig(editor, { [list]: rowsOf(editor, list).toSpliced(at, 1) });
}

const rowsOf = <List extends RowList>({ state }: WorkEditor, list: List): Row<List>[] => state.config[list];
