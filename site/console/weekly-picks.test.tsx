// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import type { WeeklyRecord } from "../../contract/administration";
import { createScreen, later } from "../controls/rendering";
import { AdminContext, createAdminData } from "./admin-data";
import { WeeklyPicks } from "./weekly-picks";

afterEach(() => vi.unstubAllGlobals());

const pick = (name: string) => ({ id: name, name, cover: "", missing: false });
const shown = () => [...document.querySelectorAll(".ad-slots b")].map(one => one.textContent);

test("what is changed of a week stays with it, and takes away what another keeper has saved only when it is told", async () => {
  const thisWeek = "2026-01-05";
  const weeks: Record<string, Partial<WeeklyRecord>> = {
    [thisWeek]: { apps: [pick("灯"), pick("塔")], updated_at: 1 },
    "2026-01-12": { apps: [pick("船"), pick("桨")] },
  };
  const answer = later<void>();
  vi.stubGlobal("fetch", async (address: string, { body }: RequestInit) => {
    if (address.startsWith("/api/explore")) return Response.json({ code: 0, data: { apps: [] } });
    const sent = body && JSON.parse(body as string);
    const week = sent?.week ?? (new URL(address, location.href).searchParams.get("week") || thisWeek);
    if (sent && sent.updated_at !== weeks[week]?.updated_at) return Response.json({ code: 409, msg: "刚改过。" });
    if (sent) weeks[week] = { apps: sent.app_ids.map(pick), updated_at: sent.updated_at + 1 };
    if (sent) await answer.promise;
    return Response.json({ code: 0, data: { week, currentWeek: thisWeek, app_ids: [], ...weeks[week] } });
  });
  const screen = createScreen();
  await screen.draw(
    <AdminContext value={createAdminData()}>
      <WeeklyPicks />
    </AdminContext>,
  );
  const isShown = (...names: string[]) => vi.waitFor(() => expect(shown()).toEqual(names));
  const isSaved = () => vi.waitFor(() => expect(screen.text()).toContain("💾 保存本周推荐"));
  await isShown("1. 灯", "2. 塔");
  const write = (selector: string, text: string, event: string) => {
    const field = document.querySelector(selector);
    return screen.after(() => {
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(field, text);
      field?.dispatchEvent(new Event(event, { bubbles: true }));
    });
  };

  // With a note that was typed and taken out again there is nothing to save, and what others save is shown.
  for (const note of ["潮", ""]) await write("[aria-label=推荐语]", note, "input");
  weeks[thisWeek] = { apps: [pick("灯"), pick("塔"), pick("雾")], note: "夜航", updated_at: 2 };
  await screen.after(() => dispatchEvent(new Event("focus")));
  await isShown("1. 灯", "2. 塔", "3. 雾");

  // One more is taken out while the first save is under way, and given up for another week.
  await screen.press("💾 保存本周推荐");
  await screen.press("✕");
  await screen.after(() => answer.come());
  await isSaved();
  await isShown("1. 塔", "2. 雾");
  await write("[type=date]", "2026-01-12", "change");
  await screen.after(() => document.querySelector<HTMLButtonElement>("[data-confirm]")?.click());
  await isShown("1. 船", "2. 桨");
  expect(document.querySelector<HTMLInputElement>("[aria-label=推荐语]")?.value).toBe("");
  await screen.press("回到本周");
  await isShown("1. 灯", "2. 塔", "3. 雾");

  await screen.press("✕");
  const others = { apps: [pick("雪")], updated_at: 5 };
  weeks[thisWeek] = others;
  await screen.press("💾 保存本周推荐");
  await isSaved();
  expect([shown(), weeks[thisWeek]]).toEqual([["1. 塔", "2. 雾"], others]);
  await screen.press("💾 保存本周推荐");
  await vi.waitFor(() => expect(weeks[thisWeek]).toEqual({ apps: [pick("塔"), pick("雾")], updated_at: 6 }));
});
