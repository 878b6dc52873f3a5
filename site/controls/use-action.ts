import { use, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useReturn } from "../requests/session";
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
    const goBack = rememberButton();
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
    goBack();
  }

  const clear = () => setState(({ isBusy }) => ({ ...rest, isBusy }));
  // That one must sign in has been heeded.
  useReturn(clear);
  return { ...state, run, clear };
}

/** A button that is closed while it works loses the focus, and a dialog that opens meanwhile knows of no way back. */
function rememberButton(): () => void {
  const button = document.activeElement;
  if (!(button instanceof HTMLButtonElement)) return () => {};
  const findNear = rememberNear(button);
  const focus = () => document.activeElement === document.body && findNear()?.focus();
  return () =>
    requestAnimationFrame(() => {
      focus();
      const dialog = document.activeElement?.closest("dialog");
      if (!dialog?.contains(button)) dialog?.addEventListener("close", focus, { once: true });
    });
}

/** No fields: on a phone they would bring up the keyboard. */
const CONTROLS = "button:not(:disabled), a[href]";

/** Finds the button again or, where it has gone with its row or stays closed, the control after it, or else before it. */
function rememberNear(button: HTMLElement): () => HTMLElement | undefined {
  const around: Element[] = [];
  for (let one = button.parentElement; one; one = one.parentElement) around.push(one);
  const controls = [...document.querySelectorAll<HTMLElement>(CONTROLS)];
  const index = controls.indexOf(button);
  const order = [...controls.slice(index), ...controls.slice(0, Math.max(index, 0)).reverse()];
  return () => {
    const place = around.find(one => one.isConnected);
    // With the page or the dialog, the reader has left too.
    if (!place?.closest("main, dialog")) return undefined;
    return order.find(one => place.contains(one) && one.matches(CONTROLS) && one.checkVisibility());
  };
}
