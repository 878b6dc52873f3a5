import { createContext, use, useEffect } from "react";
import { useKept } from "../controls/reader";
import { change, type Store } from "../controls/store";
import { type Loaded, useLoaded } from "../controls/use-loaded";
import { createPlace, type Place } from "../controls/use-place";
import { describeRequestError, RequestFailure } from "../requests/site-api";

/** What the cards of the console share. What a card alone shows and changes, it keeps itself. */
export interface AdminData extends Store<{ info: string; error: string; asked?: Question }> {
  /** What each card shows, to be asked for again. */
  readonly cards: Set<Pick<Loaded<unknown>, "reload" | "refresh">>;
  readonly unsent: Store<Answers>;
  place: Place;
}

/** What was written in answer to questions and not sent, by the question's name. */
export type Answers = Record<string, string | undefined>;

export const noAnswers: Answers = {};

export const answersIn = (answers: Answers): Answers | undefined =>
  Object.values(answers).some(Boolean) ? answers : undefined;

/** A text that is asked for in front of the page. The question stays until what was written has arrived. */
export interface Question {
  title: string;
  /** What is written under the same name and not sent is there again. */
  name: string;
  text?: string;
  /** Absent, the text may have many lines. */
  type?: "line" | "price";
  /** Characters; of a text with many lines. */
  most?: number;
  send(text: string): Promise<unknown>;
}

export const createAdminData = (unsent: Store<Answers> = { state: noAnswers, listeners: new Set() }): AdminData => ({
  state: { info: "", error: "" },
  listeners: new Set(),
  cards: new Set(),
  unsent,
  place: createPlace(),
});

export const AdminContext = createContext<AdminData | null>(null);

/** Every card is drawn inside the console. */
export const useAdmin = (): AdminData => use(AdminContext) as AdminData;

/** What a card shows of the service. Why it didn't come stands on the status line. */
export function useCard<Value>(
  name: string,
  load: (before: Value | undefined) => Promise<Value>,
  wishes: { part?: string; everyMs?: number } = {},
): Loaded<Value> {
  const admin = useAdmin();
  const card = useLoaded(load, name, { ...wishes, keptAs: `answer of ${name}` });
  const { reload, refresh, failure } = card;
  useEffect(() => {
    const entry = { reload, refresh };
    admin.cards.add(entry);
    return () => void admin.cards.delete(entry);
  }, [admin, reload, refresh]);
  useEffect(() => {
    if (!failure) return;
    change(admin, { error: failure });
    return () => {
      if (admin.state.error === failure) change(admin, { error: "" });
    };
  }, [admin, failure]);
  return card;
}

/** Shows another part of a card. One that didn't come the last time is asked for again. */
export function showPart<State>(
  state: Store<State>,
  part: Partial<State>,
  { failure, reload }: Pick<Loaded<unknown>, "failure" | "reload">,
): void {
  change(state, part);
  if (failure) void reload();
}

/** What somebody has chosen and written on a card: it is there again when they come back to the page. */
export const useCardState = <State>(name: string, empty: State): Store<State> =>
  useKept(`state of ${name}`, () => ({ state: empty, listeners: new Set() }));

export const forgetOutcome = (admin: AdminData): void => change(admin, { info: "", error: "" });

/** Does what somebody asks for, and says on the status line what came of it. */
export const perform = (admin: AdminData, act: () => Promise<unknown>, isShared?: boolean): Promise<void> =>
  carryOut(admin, act, isShared).catch(error => change(admin, { error: describeRequestError(error) }));

/** The same where a dialog says why it fails. Other cards show what is shared, too, and are asked for again. */
export async function carryOut(admin: AdminData, act: () => Promise<unknown>, isShared = false): Promise<void> {
  forgetOutcome(admin);
  try {
    const told = await act();
    if (typeof told !== "string") return;
    change(admin, { info: told });
    if (isShared) await reloadQuietly(admin);
  } catch (error) {
    // Somebody else has decided meanwhile, and the lists are old.
    if (error instanceof RequestFailure && [404, 409].includes(error.code)) void reloadQuietly(admin);
    throw error;
  }
}

/** Asks for all that the page shows. */
export const reloadAdminData = (admin: AdminData): Promise<unknown> =>
  Promise.all([...admin.cards].map(card => card.refresh()));

/** After an action, which has succeeded whether or not its lists can be read. */
export const reloadQuietly = (admin: AdminData): Promise<unknown> =>
  Promise.all([...admin.cards].map(card => card.reload()));

export interface Listed<Item> {
  items: Item[];
  total: number;
  page: number;
}

/** What a card showed before says nothing of the part that is asked for, as long as that hasn't come. */
export const isNone = (items: unknown[] | undefined, { isLoading, failure }: Loaded<unknown>): boolean =>
  items?.length === 0 && !isLoading && !failure;

export const pagesOf = (total: number, size: number): number => Math.max(Math.ceil(total / size), 1);

/** A page that has emptied meanwhile gives way to the last one. */
export async function askPage<Answer extends { total: number }>(
  wanted: number,
  size: number,
  ask: (page: number) => Promise<Answer>,
): Promise<Answer & { page: number }> {
  const answer = await ask(wanted);
  const last = pagesOf(answer.total, size);
  return wanted > last ? { ...(await ask(last)), page: last } : { ...answer, page: wanted };
}
