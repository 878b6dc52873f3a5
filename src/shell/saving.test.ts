// @vitest-environment happy-dom
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { nameOfStoredMedium } from "../../contract/guest";
import type { Bond, Book, Draft, Library, Save } from "../../contract/library";
import { replaceTexts } from "../../contract/long-texts";
import { type LibraryStore, openLibrary } from "../../desktop/library/storage";
import type { PageContext } from "../../kit/page-context";
import { inviteFrom } from "../../library/invitations";
import { createWrites } from "../../library/writes";
import { testService } from "../../service/test-service";
import { smallBook } from "../../story/fixtures";
import { advance, availableChoices, startSave } from "../../story/world-engine";
import { openBondCard } from "../bonds/card-studio";
import { task as officeTask, source } from "../office/fixtures";
import { executeTask } from "../office/office-engine";
import { officeStore } from "../office/office-store";
import { manageBook } from "../worlds/manage-book";
import { archiveSave, renameSave } from "../worlds/saves-tab";
import { readOptions } from "../worlds/world-options";
import { createLibraryLink } from "./library-link";
import { createSaveQueue } from "./save-queue";

let folder = "";
let store: LibraryStore;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "ltxy-"));
  store = openLibrary(folder);
});
afterEach(() => {
  store.close();
  rmSync(folder, { recursive: true, force: true });
});

/** A number below the limit, the same in every run with the same seed. */
function dice(seed: number): (limit: number) => number {
  let state = seed;
  return limit => {
    state = (state * 48_271) % 2_147_483_647;
    return state % limit;
  };
}

const nothing = () => {};

type Way = "arrives" | "is lost" | "arrives, and its answer is lost";

/** The main window's library over the real store, and the roads on which it is written. */
async function openPage(roll: (limit: number) => number, way: () => Way) {
  const copied = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value));
  const link = createLibraryLink({
    async load() {
      const { library, ...stored } = store.load() ?? { library: null };
      return { db: copied(library), ...stored, path: "", version: "" };
    },
    async save(...message) {
      const [change, common = { revision: "", texts: {} }] = copied(message);
      const taken = way();
      for (let wait = roll(4); wait > 0; wait--) await new Promise(done => setTimeout(done));
      if (taken === "is lost") throw new Error("磁盘已满");
      const saved = store.saveChange(change, common);
      if (taken !== "arrives") throw new Error("磁盘已满");
      return saved;
    },
  });
  const { db } = await link.load();
  const { ctx, ask, ...service } = testService(db ?? { books: [smallBook()] }, async () => "雾散了。");
  const queue = createSaveQueue(
    touched => link.save(service.db, touched),
    () => {},
  );
  const root = document.createElement("div");
  Object.assign(ctx, {
    save: queue.save,
    writes: createWrites(service.db, queue.save),
    root,
    icon: () => "",
    lengthOf: link.lengthOf,
  });
  return { ...(ctx as PageContext), ask };
}

type Page = Awaited<ReturnType<typeof openPage>>;

function roadsOf(page: Page, roll: (limit: number) => number): (() => unknown)[] {
  const { db, save: write, writes, ask } = page;
  const one = <Item>(list: Item[]): Item => {
    if (list.length === 0) throw new Error("nothing there");
    return list[roll(list.length)] as Item;
  };
  const picture = () => `data:image/png;base64,${String(roll(5)).repeat(5000)}`;
  const session = { bookId: "harbour" };
  const play = (line: string, body: object) => ask(line, body, { session });
  const message = (save: Save) => `${save.id}|${one(save.turns).id}|answer`;
  /** Types into the dialog that has just opened, and presses one button after the other. */
  const press = async (...buttons: string[]) => {
    for (const name of buttons) {
      const box = [...document.querySelectorAll("dialog")].at(-1) as HTMLDialogElement;
      for (const field of box.querySelectorAll<HTMLInputElement>("[name=name], [name=summary], [name=size]")) {
        field.value = `${10 + roll(10)}`;
        field.dispatchEvent(new Event("input", { bubbles: true }));
      }
      const button = box.querySelector(name) as HTMLButtonElement;
      button.click();
      while (button.disabled) await new Promise(done => setTimeout(done));
    }
    await write(db.settings, "lastPage");
  };
  const manage = (books: Book[], ...buttons: string[]) => {
    manageBook(page, one(books), nothing, nothing);
    return press(...buttons);
  };
  const config = { pre_prompt: "每晚零点，电台会念出一封没有寄出的信，收信人总在听。" };
  const publish = async ({ id }: Draft) => {
    await ask(`PUT /my/apps/${id}`, { config });
    await ask(`POST /my/apps/${id}/publish`);
  };
  const work = () => ask(`PUT /my/apps/${one(db.drafts).id}`, { name: `${roll(99)}`, cover: picture() });
  return [
    () => play("POST /apps/conversations", {}),
    () => play("POST /apps/chat-messages", { conversation_id: one(db.saves).id, query: "四处看看" }),
    () => play("POST /apps/chat-messages", { conversation_id: one(db.saves).id, query: "1" }),
    () => play("POST /messages/edit", { id: message(one(db.saves)), content: `灯${roll(99)}。` }),
    () => play("POST /messages/delete", { id: message(one(db.saves)) }),
    () => play("POST /apps/branch", { message_id: message(one(db.saves)) }),
    () => play("POST /conversations/memory", { conversation_id: one(db.saves).id, summary: `${roll(99)}` }),
    () => play("POST /conversations/delete", { conversation_id: one(db.saves).id }),
    () => play("POST /archives", { conversation_id: one(db.saves).id }),
    () =>
      play("POST /archives/like", {
        id: one(Object.values(db.settings.replicaPlayRecords ?? {})[0]?.archives ?? []).id,
      }),
    () => play("POST /apps/rating", { rating: 1 + roll(10) }),
    () => ask("PUT /user/settings", { font_size: 1 + roll(5) }),
    () => ask("POST /my/apps", { name: "雾港", mode: "advanced" }),
    () => ask("GET /my/apps/harbour"),
    work,
    work,
    () => publish(one(db.drafts)),
    () => ask(`DELETE /my/apps/${one(db.drafts).id}`),
    () => writes.insert(db.saves, startSave(one(db.books), `${roll(99)}`, "旅人")),
    async () => {
      const save = one(db.saves);
      advance(save, one(availableChoices(save)));
      await write(save);
    },
    async () => {
      const save = one(db.saves);
      for (const text of ["雾", "雾散", "雾散了。"]) {
        save.responseDraft = { turnId: "", action: "看", text };
        await write(save, "responseDraft");
      }
    },
    () => inviteFrom(page, one(db.saves), "wen"),
    () => writes.change(one(db.bonds), { nickname: `${roll(99)}`, avatar: picture() }),
    () => writes.remove<Bond>(db.bonds, one(db.bonds)),
    async () => {
      const store = officeStore(db);
      const task = officeTask({ mode: "local", sources: [source("潮位.csv", `${roll(99)}`)], bots: [] });
      await writes.change(store, { tasks: [task, ...store.tasks] });
      await executeTask(task, { chat: async () => "", save: () => write(task), signal: new AbortController().signal });
    },
    () => writes.setSetting("fontScale", 100 + roll(40)),
    () => manage(db.books, "[data-act=favorite]"),
    () => manage(db.books, "[data-act=archive]"),
    async () => {
      const others = db.books.filter(({ id }) => id !== "harbour");
      await manage(others, "[data-act=remove]", "[type=submit]");
      // The dialog has made an empty record for the marks of a book without any.
      await write(db.settings, "worldLibrary");
    },
    () => {
      renameSave(page, one(db.saves), nothing);
      return press("[type=submit]");
    },
    () => {
      readOptions(page, one(db.saves), nothing);
      return press("[type=submit]");
    },
    () => archiveSave(page, one(db.saves), nothing),
    async () => {
      await openBondCard(page, one(db.bonds), nothing);
      await press("[data-act=publish]");
    },
  ];
}

const seeds = [1, 2, 10, 31, 36, 42];
test.each(seeds)(
  "whatever is written, at once and over failures, is on disk as it is in the window: %d",
  async seed => {
    const roll = dice(seed * 7919);
    let failures = 0;
    const way = (): Way => {
      if (failures === 0 || roll(3) > 0) return "arrives";
      failures--;
      return roll(2) ? "is lost" : "arrives, and its answer is lost";
    };
    let page = await openPage(roll, way);
    const stored = () => ({ ...store.get() });
    /** With the pictures themselves in place of their paths. */
    const now = (): Library =>
      replaceTexts(JSON.parse(JSON.stringify(page.db)), text => store.text(nameOfStoredMedium(text) ?? "") ?? text);
    officeStore(page.db);
    await page.save();
    for (let round = 0; round < 60; round++) {
      failures = roll(4) ? 0 : 1 + roll(3);
      const mayFail = failures > 0;
      const roads = roadsOf(page, roll);
      const writers = Array.from({ length: 1 + roll(4) }, async () => roads[roll(roads.length)]?.());
      await Promise.allSettled(writers);
      document.body.replaceChildren();
      failures = 0;
      // What the failed writes held goes with the next one, whatever that is about.
      if (mayFail) await page.save(page.db.settings, "lastPage");
      expect(stored(), `round ${round}`).toEqual(now());
      if (roll(8) === 0) page = await openPage(roll, way);
    }
    store.close();
    store = openLibrary(folder);
    expect(stored()).toEqual(now());
  },
);
