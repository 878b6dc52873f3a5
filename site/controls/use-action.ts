import { use, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useReturn } from "../requests/session";
import { beginAction, endAction } from "./keep-focus";
import { useKept } from "./reader";
import { change, type Store, usePart } from "./store";
import { WordingContext } from "./wording";

export interface Action<Args extends unknown[] = []> {
  /** Settles when it is over, and never fails: why it did stands in `failure`. While it runs, it does nothing more. */
  run(...args: Args): Promise<void>;
  isBusy: boolean;
  /** The text that the task gave, until the next run. */
  notice: string;
  /** Why the last run failed, until the next one. */
  failure: string;
  /** Takes away what it has told. */
  clear(): void;
}

interface Outcome extends Pick<Action, "notice" | "failure"> {
  /** What stands for the action. */
  of?: object;
}

/** What actions have told since the last of them began. */
export interface Told extends Outcome, Pick<Action, "clear"> {
  tell(outcome: Outcome): void;
  by(action: object): Outcome;
}

const nothing: Outcome = { notice: "", failure: "" };

/**
 * For actions that stand together: when one of them begins, what came of another doesn't matter any more. With a name, what
 * has come while they weren't on the page is told when they are there again.
 */
export function useTold(keptAs?: string): Told {
  const store = useKept(keptAs, (): Store<{ all: Outcome[] }> => ({ state: { all: [] }, listeners: new Set() }));
  const all = usePart(store, state => state.all);
  const clear = () => change(store, { all: [] });
  // That one must sign in has been heeded.
  useReturn(clear);
  return {
    notice: all.find(one => one.notice)?.notice ?? "",
    failure: all.find(one => one.failure)?.failure ?? "",
    clear,
    tell: outcome => change(store, { all: [outcome, ...store.state.all] }),
    by: action => all.find(one => one.of === action) ?? nothing,
  };
}

/**
 * What a button does. One action can serve many buttons, such as those of a list's rows: then one of them works at a time,
 * and the page tells in one place what came of it. For several actions see `useTold`.
 */
export function useAction<Args extends unknown[]>(
  task: (...args: Args) => Promise<unknown>,
  shared?: Told,
): Action<Args> {
  const { describe } = use(WordingContext);
  const isRunning = useRef(false);
  const [isBusy, setBusy] = useState(false);
  const own = useTold();
  const { tell, clear, by } = shared ?? own;

  async function run(...args: Args): Promise<void> {
    if (isRunning.current) return;
    isRunning.current = true;
    beginAction();
    setBusy(true);
    clear();
    let notice = "";
    let failure = "";
    try {
      const told = await task(...args);
      if (typeof told === "string") notice = told;
    } catch (error) {
      failure = error instanceof Error && !error.message ? "操作未完成，请重试" : describe(error);
    }
    isRunning.current = false;
    // At once, since a closed button takes no focus.
    flushSync(() => {
      setBusy(false);
      tell({ of: isRunning, notice, failure });
    });
    endAction();
  }

  const { notice, failure } = by(isRunning);
  return { run, isBusy, notice, failure, clear };
}
