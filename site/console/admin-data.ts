import { createContext, use } from "react";
import type {
  FoundModel,
  InspectedWork,
  KeptLook,
  KeptModel,
  KeptTicket,
  KeptUser,
  KeptVoice,
  ModelUse,
  RealNameCase,
  ReportEntry,
  ReportedArchive,
  ReportTab,
  ReviewEntry,
  SiteStats,
  Violator,
  WeeklyRecord,
} from "../../contract/administration";
import type { SiteContact, WorldSummary } from "../../contract/online";
import { change, type Store, usePart } from "../controls/store";
import { describeRequestError, RequestFailure, siteApi } from "../requests/site-api";
import { defaultContact, type WholeSiteUi, wholeSiteUi } from "../requests/site-ui";
import type { Edits } from "./edits";

/** What the console shows, by its cards. Each card follows its own part alone. */
export interface AdminState {
  status: { info: string; error: string };
  question: { asked?: Question };
  stats: { record?: SiteStats };
  usage: { record?: ModelUse; page: number };
  /** `basis` is when the picks were saved on which the edits rest, `wanted` a week that is on its way. */
  weekly: { record?: WeeklyRecord; edits: Edits; basis: number; wanted?: string };
  candidates: { apps?: WorldSummary[]; words: string };
  users: Listed<KeptUser> & { words: string; amount: string; chosen: string[]; banned?: KeptUser };
  voices: { items?: KeptVoice[] };
  /** By id: prices as text, and recommendations. */
  models: { items?: KeptModel[]; edits: Edits };
  scan: { address: string; key: string; price: string; service: string; found: FoundModel[]; chosen: string[] };
  look: { stored?: Workbench; edits: Edits };
  feedback: { items?: KeptTicket[]; status: string };
  announcement: { title: string; content: string };
  realNames: { items?: RealNameCase[] };
  reports: Record<ReportTab, Listed<ReportEntry>> & { tab: ReportTab; opened: string[]; archive?: OpenedArchive };
  violators: { items?: Violator[] };
  /** `before` is the list on which the edited text rests. */
  forcedWords: { stored?: string; edited?: string; before: string[] };
  queue: Listed<ReviewEntry> & { words: string; inspected?: Inspected };
}

export interface Listed<Item> {
  items?: Item[];
  total: number;
  page: number;
}

/** A text that is asked for in front of the page. The question stays until what was written has arrived. */
export interface Question {
  title: string;
  /** What is written under the same name and not sent is there again. */
  name: string;
  text?: string;
  /** Absent, the text may have many lines. */
  type?: "line" | "price";
  send(text: string): Promise<unknown>;
}

export interface OpenedArchive {
  report: ReportEntry;
  view?: ReportedArchive;
  failure?: string;
}

export interface Inspected {
  work?: InspectedWork;
  failure?: string;
}

/** The site's look as it is edited, with what else stands on that card. */
export type Workbench = Omit<WholeSiteUi, "icp" | "police" | "licenses"> & {
  contact: Required<SiteContact>;
  /** One a line. */
  peers: string;
};

export interface AdminData extends Store<AdminState> {
  /** Counts the requests for each part: only the newest answer counts. */
  newest: Map<keyof AdminState, number>;
  /** What was written in answer to a question and not sent, by the question's name. */
  unsent: Map<string, string>;
  /** The edition of a work that was looked into last, by the work's id. */
  inspected: Map<string, string>;
  /** Where the page was scrolled to. */
  place: number;
}

const nothing = { total: 0, page: 1 };

export const createAdminData = (): AdminData => ({
  state: {
    status: { info: "", error: "" },
    question: {},
    stats: {},
    usage: { page: 1 },
    weekly: { edits: {}, basis: 0 },
    candidates: { words: "" },
    users: { ...nothing, words: "", amount: "1000", chosen: [] },
    voices: {},
    models: { edits: {} },
    scan: { address: "", key: "", price: "0.05", service: "", found: [], chosen: [] },
    look: { edits: {} },
    feedback: { status: "" },
    announcement: { title: "", content: "" },
    realNames: {},
    reports: { tab: "pending", pending: nothing, processed: nothing, opened: [] },
    violators: {},
    forcedWords: { before: [] },
    queue: { ...nothing, words: "" },
  },
  listeners: new Set(),
  newest: new Map(),
  unsent: new Map(),
  inspected: new Map(),
  place: 0,
});

export const AdminContext = createContext<AdminData | null>(null);

/** Every card is drawn inside the console. */
export const useAdmin = (): AdminData => use(AdminContext) as AdminData;

export const useCard = <Part extends keyof AdminState>(part: Part): AdminState[Part] =>
  usePart(useAdmin(), state => state[part]);

export function put<Part extends keyof AdminState>(
  admin: AdminData,
  part: Part,
  fields: Partial<AdminState[Part]>,
): void {
  change(admin, { [part]: { ...admin.state[part], ...fields } });
}

// telling

/** Does what a button is for, and says on the status line what came of it. */
export async function perform(admin: AdminData, act: () => Promise<unknown>): Promise<void> {
  put(admin, "status", { info: "", error: "" });
  try {
    const told = await act();
    if (typeof told === "string") put(admin, "status", { info: told });
  } catch (error) {
    put(admin, "status", { info: "", error: describeRequestError(error) });
    followRefusal(admin, error);
  }
}

/** Somebody else has decided meanwhile, and the lists are old. */
export function followRefusal(admin: AdminData, error: unknown): void {
  if (error instanceof RequestFailure && [404, 409].includes(error.code)) void lookAgain(admin);
}

/** Loads something, and says why it didn't come. */
export async function attempt(admin: AdminData, load: () => Promise<unknown>): Promise<void> {
  try {
    await load();
  } catch (error) {
    put(admin, "status", { error: describeRequestError(error) });
  }
}

// loading

async function receive<Part extends keyof AdminState>(
  admin: AdminData,
  part: Part,
  ask: () => Promise<Partial<AdminState[Part]>>,
): Promise<void> {
  const number = (admin.newest.get(part) ?? 0) + 1;
  admin.newest.set(part, number);
  const fields = await ask();
  if (admin.newest.get(part) === number) put(admin, part, fields);
}

type Report = (error: unknown) => void;

/** Everything but the look, feedback, voices, picks and users, one after the other. What has come stays when a later one fails. */
export async function reloadAdminData(admin: AdminData, queuePage?: number, tell = teller(admin)): Promise<void> {
  await loadReviewQueue(admin, queuePage).catch(tell);
  try {
    await receive(admin, "stats", async () => ({ record: await siteApi.get<SiteStats>("/admin/stats") }));
    await receive(admin, "realNames", () => siteApi.get("/admin/realname"));
    await receive(admin, "violators", () => siteApi.get("/admin/violations"));
    await loadUsage(admin);
    await loadModels(admin);
    await loadForcedWords(admin);
  } catch (error) {
    tell(error);
    return;
  }
  await loadReports(admin).catch(tell);
}

const teller =
  (admin: AdminData): Report =>
  error =>
    put(admin, "status", { error: describeRequestError(error) });

const silent: Report = () => {};

/** After an action, which has succeeded whether or not its lists can be read. */
export const reloadQuietly = (admin: AdminData): Promise<void> => reloadAdminData(admin, undefined, silent);

/** Others may have changed what the page shows. */
export async function lookAgain(admin: AdminData): Promise<void> {
  const { record } = admin.state.weekly;
  await Promise.all([
    reloadQuietly(admin),
    loadUiWorkbench(admin).catch(silent),
    loadUsers(admin).catch(silent),
    record && loadWeeklyPicks(admin, record.week).catch(silent),
  ]);
}

/** The look of the site, feedback and voices. */
export async function loadUiWorkbench(admin: AdminData): Promise<void> {
  await loadLook(admin);
  await receive(admin, "feedback", () => siteApi.get("/admin/feedback", { status: admin.state.feedback.status }));
  await receive(admin, "voices", () => siteApi.get("/admin/voices"));
}

export const loadLook = (admin: AdminData): Promise<void> =>
  receive(admin, "look", async () => ({ stored: workbenchOf(await siteApi.get<KeptLook>("/admin/ui")) }));

export function workbenchOf({ ui, contact, peers = [] }: KeptLook): Workbench {
  return { ...wholeSiteUi(ui), contact: { ...defaultContact, ...contact }, peers: peers.join("\n") };
}

export const loadModels = (admin: AdminData): Promise<void> =>
  receive(admin, "models", async () => {
    const { models = [] } = await siteApi.get<{ models?: KeptModel[] }>("/admin/models");
    return { items: models };
  });

export const loadForcedWords = (admin: AdminData): Promise<void> =>
  receive(admin, "forcedWords", async () => {
    const { items } = await siteApi.get<{ items: string[] }>("/admin/force-words");
    return { stored: items.join("\n") };
  });

/** The calls of a day grow fewer by night: the last page takes the place of one that has emptied. */
export const loadUsage = (admin: AdminData): Promise<void> =>
  receive(admin, "usage", async () => {
    const { page } = admin.state.usage;
    const ask = (page: number) => siteApi.get<ModelUse>("/admin/api-stats", { page });
    const record = await ask(page);
    const last = pagesOf(record.recentTotal, pageSizes.usage);
    return page > last ? { page: last, record: await ask(last) } : { record };
  });

/** Without a week, this one's. What is being chosen stays. */
export const loadWeeklyPicks = (admin: AdminData, week?: string): Promise<void> =>
  receive(admin, "weekly", async () => ({
    record: await siteApi.get<WeeklyRecord>("/admin/weekly", week ? { week } : undefined),
  }));

/** Without an answer there is nothing to choose from. */
export const searchPickCandidates = (admin: AdminData): Promise<void> =>
  receive(admin, "candidates", async () => {
    const { words: keywords } = admin.state.candidates;
    const params = { ranking: "overall", keywords, page: 1, limit: 50 };
    const { apps = [] } = await siteApi
      .get<{ apps?: WorldSummary[] }>("/explore/search", params)
      .catch((): { apps?: WorldSummary[] } => ({}));
    return { apps };
  });

// lists in pages

export const pageSizes = { users: 10, queue: 10, reports: 20, usage: 20 };

export const pagesOf = (total: number, size: number): number => Math.max(Math.ceil(total / size), 1);

/** A page that has emptied meanwhile gives way to the last one. */
async function askPage<Item>(
  wanted: number,
  size: number,
  ask: (page: number) => Promise<{ items: Item[]; total: number }>,
): Promise<Listed<Item>> {
  const answer = await ask(wanted);
  const last = pagesOf(answer.total, size);
  return wanted > last ? { ...(await ask(last)), page: last } : { ...answer, page: wanted };
}

export const loadUsers = (admin: AdminData, page = admin.state.users.page): Promise<void> =>
  receive(admin, "users", () =>
    askPage(page, pageSizes.users, async page => {
      const params = { keywords: admin.state.users.words, page, limit: pageSizes.users };
      const { items = [], total = 0 } = await siteApi.get<Partial<Listed<KeptUser>>>("/admin/users", params);
      return { items, total };
    }),
  );

export const loadReviewQueue = (admin: AdminData, page = admin.state.queue.page): Promise<void> =>
  receive(admin, "queue", () =>
    askPage(page, pageSizes.queue, async page => {
      const params = { keywords: admin.state.queue.words, page };
      const { apps = [], total = 0 } = await siteApi.get<{ apps?: ReviewEntry[]; total?: number }>(
        "/admin/review",
        params,
      );
      return { items: apps, total };
    }),
  );

/** The tab that is asked for is open from then on. */
export const loadReports = (
  admin: AdminData,
  tab = admin.state.reports.tab,
  page = admin.state.reports[tab].page,
): Promise<void> =>
  receive(admin, "reports", async () => {
    let totals: Partial<Record<ReportTab, number>> = {};
    const list = await askPage(page, pageSizes.reports, async page => {
      const answer = await siteApi.get<Partial<Listed<ReportEntry>> & { totals?: typeof totals }>("/admin/reports", {
        status: tab,
        page,
      });
      const { items = [], total = 0 } = answer;
      totals = answer.totals ?? {};
      return { items, total: total || items.length };
    });
    const other = tab === "pending" ? "processed" : "pending";
    const { reports } = admin.state;
    return { tab, [tab]: list, [other]: { ...reports[other], total: totals[other] ?? reports[other].total } };
  });
