// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { PageContext } from "../../kit/page-context";
import { smallLibrary, smallSave } from "../../story/fixtures";
import { bonds } from "./bond-chat";

test("whom somebody has met since they last looked is offered first", async () => {
  const db = smallLibrary();
  const root = document.body.appendChild(document.createElement("div"));
  const ctx = { root, db } as unknown as PageContext;
  const offered = () => [...root.querySelectorAll(".bd-met small")].map(one => one.textContent);
  const meet = (title: string, day: number) =>
    db.saves.push(smallSave([{ title, encounters: ["wen"] }], { id: title, updatedAt: `2026-01-0${day}` }));
  bonds(ctx);
  await vi.waitFor(() => expect(root.textContent).toContain("去汐屿轮回"));
  meet("码头", 1);
  bonds(ctx);
  await vi.waitFor(() => expect(offered()).toEqual(["雾港 · 码头"]));
  meet("灯塔", 2);
  bonds(ctx);
  await vi.waitFor(() => expect(offered()).toEqual(["雾港 · 灯塔", "雾港 · 码头"]));
});
