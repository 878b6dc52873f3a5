// @vitest-environment happy-dom
import { MemoryRouter } from "react-router";
import { expect, test, vi } from "vitest";
import { createScreen } from "../controls/rendering";
import { SessionProvider } from "../requests/session";
import { type TitledWorld, WorldTitleHero } from "./world-title-hero";

test("authors aren't asked to follow themselves", async () => {
  localStorage.setItem("brightmoor_token", "token");
  vi.stubGlobal("fetch", async () => Response.json({ code: 0, data: { user: { id: "lin" } } }));
  const screen = createScreen();
  const show = (id: string) => {
    const world = { id, name: "北堤", tags: [], cover: "", creator: { id, name: id } } as unknown as TitledWorld;
    const done = async () => {};
    const acts = { onLike: done, onFavorite: done, onFollow: done, onReport: done };
    return screen.draw(
      <MemoryRouter>
        <SessionProvider>
          <WorldTitleHero world={world} entrance="/play/a" enterButton={{ current: null }} {...acts} />
        </SessionProvider>
      </MemoryRouter>,
    );
  };
  await show("zhou");
  expect(screen.text()).toContain("关注");
  await show("lin");
  await vi.waitFor(() => expect(screen.text()).not.toContain("关注"));
});
