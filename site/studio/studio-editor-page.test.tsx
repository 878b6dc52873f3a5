// @vitest-environment happy-dom
import { MemoryRouter, Route, Routes } from "react-router";
import { expect, test, vi } from "vitest";
import { createScreen } from "../controls/rendering";
import { StudioEditorPage } from "./studio-editor-page";
import type { WorkEditor } from "./work-editor";

const shown: WorkEditor[] = [];
vi.mock("./work-editor-view", () => ({
  WorkEditorView: ({ editor }: { editor: WorkEditor }) => void shown.push(editor),
}));
vi.mock("../requests/session", () => ({ useSession: () => ({ user: null }), useReturn() {} }));

test("whoever has been at another work comes back to the same editor, with what is on its way to it", async () => {
  vi.spyOn(console, "error").mockReturnValue(); // nothing is kept here
  vi.stubGlobal("fetch", async (path: string) =>
    Response.json({ code: 0, data: { app: { id: path.split("/").at(-1), tags: [] }, config: {} } }),
  );
  const screen = createScreen();
  for (const id of ["tide", "reef", "tide"])
    await screen.draw(
      <MemoryRouter key={shown.length} initialEntries={[`/${id}`]}>
        <Routes>
          <Route path="/:id" element={<StudioEditorPage />} />
        </Routes>
      </MemoryRouter>,
    );
  await vi.waitFor(() => expect(shown.at(-1)?.id).toBe("tide"));
  expect(shown.at(-1)).toBe(shown[0]);
});
