import type { Bond, Library } from "../../contract/library";
import type { BotSnapshot, Office, OfficeActions, OfficeTask, TaskSource } from "../../contract/office";
import type { PageContext } from "../../kit/page-context";
import { createWrites } from "../../library/writes";
import { smallLibrary } from "../../story/fixtures";
import { createTask, type TaskInput } from "./office-engine";
import { officeStore } from "./office-store";

export const connection = { id: "lead", name: "主", model: "m", baseUrl: "http://localhost" };

export const source = (name: string, text: string, more: Partial<TaskSource> = {}): TaskSource => ({
  name,
  text,
  path: "",
  ...more,
});

export const bot = (id: string, more: Partial<BotSnapshot> = {}): BotSnapshot => ({
  id,
  name: `${id}员`,
  role: "核对",
  plugins: [],
  connectionId: "lead",
  model: "m",
  baseUrl: connection.baseUrl,
  ...more,
});

export const task = (more: Partial<TaskInput> = {}): OfficeTask =>
  createTask({
    prompt: "写周报",
    mode: "bot",
    workspaceId: "",
    master: connection,
    plugins: [],
    sources: [source("潮位.csv", "一\n二")],
    bots: [bot("research")],
    ...more,
  });

export const bond = (more: Partial<Bond> = {}): Bond =>
  ({ id: "wen", character: { id: "wen", name: "闻舟", description: "守灯人" }, saveName: "雾港", ...more }) as Bond;

export interface Fixture {
  ctx: PageContext;
  store: Office;
  /** What the user was told. */
  notices: string[];
  /** The next saves fail. */
  breakSaves(isBroken: boolean): void;
}

/** Makes what saves a library, unless the check of the disk fails. */
type Saving = (db: Library, checkDisk: () => void) => PageContext["save"];

/** A page context over a small library, with a host that answers from a table. */
export function officeFixture(
  answers: Partial<Record<keyof OfficeActions, (data: never) => unknown>> = {},
  chat: PageContext["api"]["chat"] = async ({ purpose }) => `${purpose}的稿`,
  saving: Saving = (_db, checkDisk) => async () => checkDisk(),
): Fixture {
  const db = smallLibrary({ bonds: [bond()], settings: { connections: [{ ...connection }], routes: {} } });
  const notices: string[] = [];
  let isBroken = false;
  const save = saving(db, () => {
    if (isBroken) throw new Error("磁盘空间不足");
  });
  const ctx = {
    db,
    save,
    writes: createWrites(db, save),
    toast: (message: unknown) => void notices.push(String(message)),
    api: {
      chat,
      office: async (action: keyof OfficeActions, data: never) => {
        const answer = answers[action];
        if (!answer) throw new Error(`No answer for ${action}`);
        return answer(data);
      },
    },
  } as unknown as PageContext;
  return { ctx, store: officeStore(db), notices, breakSaves: broken => (isBroken = broken) };
}
