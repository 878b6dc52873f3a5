import { use, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useReturn } from "../requests/session";
import { beginAction, endAction } from "./keep-focus";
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

const rest = { isBusy: false, notice: "", failure: "" };

/**
 * What a button does. One action can serve many buttons, such as those of a list's rows: then one of them works at a time,
 * and the page tells in one place what came of it.
 */
export function useAction<Args extends unknown[]>(task: (...args: Args) => Promise<unknown>): Action<Args> {
  const { describe } = use(WordingContext);
  const isRunning = useRef(false);
  const [state, setState] = useState(rest);

  async function run(...args: Args): Promise<void> {
    if (isRunning.current) return;
    isRunning.current = true;
    beginAction();
    setState({ ...rest, isBusy: true });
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
    flushSync(() => setState({ isBusy: false, notice, failure }));
    endAction();
  }

  const clear = () => setState(({ isBusy }) => ({ ...rest, isBusy }));
  // That one must sign in has been heeded.
  useReturn(clear);
  return { ...state, run, clear };
}
