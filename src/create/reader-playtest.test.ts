// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { Save } from "../../contract/library";
import type { PageContext, ReaderNav } from "../../kit/page-context";
import { smallBook, smallSave } from "../../story/fixtures";
import { readerPreview } from "./reader-playtest";

test("a reply that comes in the save that a playtest has left shows the present one", () => {
  const showReader = vi.fn((_ctx: PageContext, _save: Save, _nav: ReaderNav) => {});
  const startPlaythrough: PageContext["startPlaythrough"] = async ({ db }, _book, read) => {
    for (const id of ["left", "present"]) {
      db.saves.push(smallSave([""], { id }));
      read(id);
    }
  };
  const db = { settings: {} };
  readerPreview({ db, api: {}, showReader, startPlaythrough } as unknown as PageContext, smallBook());
  showReader.mock.calls[0]?.[2].redraw();
  expect(showReader.mock.calls.map(([, { id }]) => id)).toEqual(["left", "present", "present"]);
});
