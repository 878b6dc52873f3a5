import { vi } from "vitest";
import type { DraftView } from "../../contract/studio";
import { createEditor, type WorkEditor } from "./work-editor";

/** A small work in the editor, for tests that call its functions without a page. */
export function editorWith(config: object = {}): WorkEditor {
  vi.stubGlobal("localStorage", { getItem: () => null });
  const app = { id: "w", name: "雾港", tags: [] };
  return createEditor("u", { app, config: { world_book: [], ...config } } as unknown as DraftView);
}
