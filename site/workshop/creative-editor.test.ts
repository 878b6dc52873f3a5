import { expect, test, vi } from "vitest";
import { later } from "../controls/rendering";
import { smallNovel } from "../works/test-work";
import { createEditor, leaveWork, loadWork, takeCover } from "./creative-editor";

vi.mock("./work-drafts", async original => ({
  ...(await original<object>()),
  findDrafts: async () => ({ place: "", key: "", left: [] }),
}));
vi.mock("../requests/uploads", () => ({ uploadMedia: () => uploaded.promise }));
const uploaded = later<string>();

test("a cover that arrives after its author has gone on from the novel is there when they open it again", async () => {
  vi.stubGlobal("fetch", async (path: string) =>
    Response.json({ code: 0, data: { work: smallNovel({ id: path.slice(-1), content: {} }) } }),
  );
  const page = { userId: "u", covers: new Map<string, string>(), onStored() {}, onOutdated() {} };
  const editor = createEditor(page);
  await loadWork(editor, "a");
  const taking = takeCover(editor, new File([], "cover"));
  leaveWork(editor);
  await loadWork(editor, "b");
  uploaded.come("/cover.webp");
  await taking;
  expect(editor.state).toMatchObject({ work: { id: "b", cover: "" }, unsaved: false });
  // The page may have been another one meanwhile.
  const next = createEditor(page);
  await loadWork(next, "a");
  expect(next.state).toMatchObject({ work: { id: "a", cover: "/cover.webp" }, unsaved: true });
  next.keeping.cancel();
});
