import { type RefObject, useEffect, useRef } from "react";
import { STEPS } from "../../kit/press-once";
import { onceKnown } from "../../kit/speak";

/** No fields: on a phone they would bring up the keyboard. */
const CONTROLS = "button, a[href], summary";

interface Place {
  control: HTMLElement;
  /** With `mayOpen`, also what is closed by an action that is under way. */
  findNear(mayOpen: boolean): HTMLElement | undefined;
}

/** What had the focus last, in the page and in each open dialog. */
const places = new Map<Element, Place>();

/** How many actions are under way. What they have closed may open again until they end. */
let underWay = 0;

/** After so long, what is still closed without an action rests. */
const REST_MS = 800;

/**
 * Whoever works with the keyboard goes on where they were: what was closed for a while gets the focus back, and when it has
 * gone, with its row or its notice, the control after it gets it, or else the one before.
 */
export function keepFocus(): void {
  const note = () => {
    const { activeElement: control, body } = document;
    if (control instanceof HTMLElement && control !== body)
      places.set(control.closest("dialog") ?? body, { control, findNear: rememberNear(control) });
  };
  addEventListener("focusin", note);
  // A press beside all controls gives the focus up, and one on a control takes it. The second press of a double click is none.
  addEventListener("mousedown", ({ detail }) => detail < 2 && places.delete(frontLayer()), true);
  addEventListener("click", note, true);
  const look = () => {
    const { activeElement, body } = document;
    // What stood in a dialog goes with it.
    for (const layer of places.keys()) if (!layer.isConnected) places.delete(layer);
    if (places.size > 0 && activeElement === body) requestAnimationFrame(() => regainFocus(true));
    // Some browsers take the focus from it at once, others with the next picture.
    if (places.get(frontLayer())?.control.matches(":disabled"))
      setTimeout(() => underWay === 0 && regainFocus(), REST_MS);
  };
  const changes = { subtree: true, childList: true, attributeFilter: ["disabled", "open"] };
  new MutationObserver(look).observe(document.body, changes);
}

export function beginAction(): void {
  underWay++;
}

export function endAction(): void {
  underWay--;
  requestAnimationFrame(() => regainFocus());
}

function regainFocus(mayOpen = false): void {
  const layer = frontLayer();
  const place = places.get(layer);
  if (!place || document.activeElement !== document.body) return;
  const { control, findNear } = place;
  if (mayOpen && control.isConnected && control.matches(":disabled")) return;
  const next = findNear(mayOpen && underWay > 0);
  if (next?.matches(":disabled")) return;
  places.delete(layer);
  // A phone's keyboard was put away.
  if (control.isConnected && control.matches("input, textarea")) return;
  next?.focus({ preventScroll: true });
}

const frontLayer = (): Element => [...document.querySelectorAll("dialog:modal")].at(-1) ?? document.body;

/**
 * Finds the control again or, where it has gone or stays closed, the nearest one that is left around it, or else the page or
 * dialog in which it stood. With that, the reader has left too. Whoever removes one row after the other means the same button
 * of the next one: any other could take something away, too, and without asking.
 */
function rememberNear(control: HTMLElement): Place["findNear"] {
  const page = control.closest<HTMLElement>("main, dialog, .sidebar");
  if (!page) return () => undefined;
  const around: Element[] = [];
  for (let one = control.parentElement; one && page.contains(one); one = one.parentElement) around.push(one);
  // Its name may say which row it is of.
  const { textContent } = control;
  const controls = [...page.querySelectorAll<HTMLElement>(CONTROLS)];
  const at = countBefore(control, controls);
  const order = [control, ...controls.slice(at), ...controls.slice(0, at).reverse()];
  const isThere = (one: HTMLElement) => one.isConnected && one.checkVisibility();
  const isOpen = (one: HTMLElement) => isThere(one) && !one.matches(":disabled");
  // Whoever has gone as far as a button leads finds the way back.
  const isLike = (one: HTMLElement) =>
    one.textContent === textContent || (control.matches(STEPS) && one.matches(STEPS));
  return mayOpen => {
    if (!page.isConnected) return undefined;
    for (const place of around) {
      const near = place.isConnected ? order.filter(one => place.contains(one)) : [];
      const next = near.find(one => isLike(one) && (mayOpen ? isThere : isOpen)(one)) ?? near.find(isOpen);
      if (next) return next;
    }
    // All of it is new.
    page.tabIndex = -1;
    return page;
  };
}

/** Asked about each of them, the browser would count through a long list as often. */
function countBefore(control: Element, controls: Element[]): number {
  let [from, to] = [0, controls.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    const position = control.compareDocumentPosition(controls[middle] as Element);
    if (position & Node.DOCUMENT_POSITION_PRECEDING) from = middle + 1;
    else to = middle;
  }
  return from;
}

/**
 * For the heading of a work that was opened from a list: the list is gone, and the focus with it. The page keeps it until
 * the heading is there.
 */
export function useFreeFocus(isThere = true): RefObject<HTMLHeadingElement | null> {
  const title = useRef<HTMLHeadingElement>(null);
  useEffect(() => {
    // What stands beside the list may have taken it meanwhile.
    if (!document.activeElement?.closest("dialog")) focusMain();
  }, []);
  useEffect(() => {
    if (!isThere) return undefined;
    // Before the screen reader Orca, too, knows that the list has gone, it would say nothing of what has the focus next.
    return onceKnown(() => {
      if (document.activeElement?.matches("main")) title.current?.focus({ preventScroll: true });
    });
  }, [isThere]);
  return title;
}

function focusMain(): void {
  const page = document.querySelector("main");
  if (!page) return;
  page.tabIndex = -1;
  page.focus({ preventScroll: true });
}
