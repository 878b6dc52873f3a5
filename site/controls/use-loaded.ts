import { use, useEffect, useLayoutEffect } from "react";
import type { Told } from "../../contract/library-changes";
import { useHost } from "../requests/host";
import { listen } from "../requests/listen";
import { followOthers } from "../requests/news";
import { useKept } from "./reader";
import { change, type Store, usePart } from "./store";
import { WordingContext } from "./wording";

export interface Loaded<Value> {
  /** Undefined until the first answer. */
  value: Value | undefined;
  /** Why what the reader waits for didn't come. */
  failure: string;
  /** The reader waits for an answer. */
  isLoading: boolean;
  /**
   * Brings the value up to date in place. It never fails, and without an answer everything stays as it is: what the
   * service has done doesn't become a failure when the page then can't read it.
   */
  reload(): Promise<void>;
  /** Does the same for whoever has asked for it, and fails with the reason when no answer comes. */
  refresh(): Promise<void>;
  /** Shows at once what is known without asking. */
  change(next: (value: Value) => Value): void;
}

interface Wishes<Value> {
  /** Which part of it, such as a page's number or an order. The old part stays until the new one is there. */
  part?: string | number;
  /**
   * The value is asked for again so often while the window can be seen, and at once when that came due while it couldn't;
   * perhaps only as long as the value says so itself.
   */
  everyMs?: number | ((value: Value) => number | undefined);
  /** In the application, the value is asked for again when such a record has changed. */
  shows?(told: Told): boolean;
  /** The value isn't asked for again when the reader comes back: asking has an effect, or more has been added since. */
  isReadOnce?: boolean;
  /** A name of its own, by which the reader finds it at once when they come back to the page. */
  keptAs?: string;
  /** Says that it didn't come when nobody says why. */
  unexplained?: string;
}

type Key = string | number | null;

/**
 * What a page shows of the service. The key says whose it is: a person, a world, a section, a search. With another one the
 * old value is gone at once; with null there is nothing to load. Only the newest answer counts, and none after the page
 * has gone. `load` gets the value so far, to add to it.
 */
export function useLoaded<Value>(
  load: (before: Value | undefined) => Promise<Value>,
  key: Key,
  { part = "", everyMs, shows, isReadOnce, keptAs, unexplained }: Wishes<Value> = {},
): Loaded<Value> {
  const { describe } = use(WordingContext);
  const host = useHost();
  const loader = useKept(keptAs, createLoader<Value>);
  useLayoutEffect(() => {
    const explain = (error: unknown) =>
      unexplained && error instanceof Error && !error.message ? unexplained : describe(error);
    Object.assign(loader, { load, describe: explain, shows });
  });
  // Before the first picture, which would hold up the request.
  useLayoutEffect(() => loader.begin(key, part), [loader, key, part]);
  useEffect(
    () => (isReadOnce ? undefined : followOthers(host, loader.reload, told => !!loader.shows?.(told))),
    [host, loader, isReadOnce],
  );
  const state = usePart(loader, state => state);
  const { value, failure, isLoading } = state.key === key ? state : { ...nothing, isLoading: key !== null };
  const pause = typeof everyMs === "function" ? value !== undefined && everyMs(value) : everyMs;
  useEffect(() => {
    if (!pause) return undefined;
    let askedAt = Date.now();
    const ask = () => {
      if (document.hidden) return;
      askedAt = Date.now();
      if (!loader.isAsking) void loader.reload();
    };
    // The interval doesn't count while the machine sleeps.
    const catchUp = () => Date.now() - askedAt >= pause && ask();
    const timer = setInterval(ask, pause);
    const leave = listen({ visibilitychange: catchUp }, document);
    return () => {
      clearInterval(timer);
      leave();
    };
  }, [loader, pause]);

  return {
    value,
    failure,
    isLoading,
    reload: loader.reload,
    refresh: loader.refresh,
    change: next => loader.state.key === key && loader.change(next),
  };
}

interface State<Value> {
  key: Key;
  value: Value | undefined;
  failure: string;
  isLoading: boolean;
}

const nothing = { value: undefined, failure: "", isLoading: false };

interface Loader<Value> extends Store<State<Value>>, Pick<Loaded<Value>, "reload" | "refresh" | "change"> {
  load(before: Value | undefined): Promise<Value>;
  describe(error: unknown): string;
  shows?(told: Told): boolean;
  isAsking: boolean;
  /** Loads it for the page, and gives what ends that. */
  begin(key: Key, part: string | number): () => void;
}

function createLoader<Value>(): Loader<Value> {
  let newest = 0;
  let isHere = false;
  /** Which part is wanted, and of which the value is. */
  let wanted: string | number;
  let shown: string | number | undefined;

  /** Gives why no answer came. */
  async function ask(): Promise<unknown> {
    const number = ++newest;
    loader.isAsking = true;
    let answer: Partial<State<Value>>;
    let reason: unknown;
    try {
      answer = { value: await loader.load(loader.state.value), failure: "" };
    } catch (error) {
      reason = error;
      // What nobody waits for may stay as it is.
      answer = loader.state.isLoading ? { failure: loader.describe(error) } : {};
    }
    if (number !== newest) return undefined;
    loader.isAsking = false;
    if ("value" in answer) shown = wanted;
    change(loader, { ...answer, isLoading: false });
    return reason;
  }

  async function askAgain(): Promise<unknown> {
    if (!isHere) return undefined;
    // Whoever has read that it failed waits for it again.
    if (loader.state.value === undefined || loader.state.failure) change(loader, { failure: "", isLoading: true });
    return ask();
  }

  const loader: Loader<Value> = {
    state: { key: null, ...nothing },
    listeners: new Set(),
    isAsking: false,
    load: () => Promise.reject(new Error("Nothing is drawn yet.")),
    describe: String,
    begin(key, part) {
      const { value } = loader.state.key === key ? loader.state : nothing;
      isHere = key !== null;
      wanted = part;
      change(loader, { key, value, failure: "", isLoading: isHere && (value === undefined || shown !== part) });
      if (isHere) void ask();
      return () => {
        newest++;
        isHere = false;
      };
    },
    async reload() {
      await askAgain();
    },
    async refresh() {
      const reason = await askAgain();
      if (reason) throw reason;
    },
    change(next) {
      const { value } = loader.state;
      if (value === undefined) return;
      change(loader, { value: next(value) });
      // What is on its way may be older than the change.
      if (loader.isAsking) void ask();
    },
  };
  return loader;
}
