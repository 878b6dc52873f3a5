import { isSaveKey } from "./save-key";

const BUTTONS = "button, summary, a";
const PRESSED = `${BUTTONS}, input, select`;
const CONTROLS = `${PRESSED}, label, textarea`;

/** What goes one step further with each press, such as turning a page or zooming. */
export const STEPS = "[data-steps]";

/**
 * What is pressed once is done once: a held key presses many times a second, and a double click also presses what has come in
 * the place of its first button. Quick presses all count where a button has `data-steps`. The keys with which a word is
 * composed press nothing. What moves away from under the hand, such as when the field that was left shows what was written
 * there, is pressed all the same. Each entry calls this.
 */
export function pressOnce(): void {
  addEventListener("keydown", holdKey, true);
  // It may have gone with its whole page, which isn't to stay for it.
  let first = new WeakRef<Element>(document.documentElement);
  let start = { clientX: 0, clientY: 0 };
  const holdSecond = (event: MouseEvent) => {
    const target = event.target as Element;
    const pressed = target.closest(CONTROLS) ?? target;
    if (event.detail > 1 && !isMeant(first.deref() ?? document.head, pressed)) stop(event);
    // A label's click is followed by one on its field, which nobody has pressed.
    else if (event.detail === 1 && event.type === "mousedown") {
      first = new WeakRef(pressed);
      start = { clientX: event.clientX, clientY: event.clientY };
    } else if (event.detail === 1 && hasMovedAway(first.deref(), target) && isNear(start, event)) {
      stop(event);
      (first.deref() as HTMLElement).click();
    }
  };
  // Without the first, a field that has just opened would lose the focus. A button that rests until its click gets only that.
  for (const type of ["mousedown", "click"] as const) addEventListener(type, holdSecond, true);
  // A press in a frame is heard only there, and takes the focus from the window, though not from its document.
  addEventListener("blur", () => {
    // Nothing that can be pressed lies in it.
    if (document.hasFocus()) first = new WeakRef(document.head);
  });
  addEventListener("wheel", leaveNumber, { capture: true, passive: true });
}

/** Whoever has typed a number and scrolls on from there means the page. The browser would count the number up or down. */
function leaveNumber({ target }: Event): void {
  if (target === document.activeElement && target instanceof HTMLInputElement && target.type === "number")
    target.blur();
}

/** A click that begins on a control and ends beside it goes to what holds both. */
const hasMovedAway = (pressed: Element | undefined, target: Element): boolean =>
  !!pressed?.matches(CONTROLS) && pressed !== target && target.contains(pressed);

/** A hand that wants to take its press back moves away itself. */
const isNear = (one: Pick<MouseEvent, "clientX" | "clientY">, other: MouseEvent): boolean =>
  Math.hypot(one.clientX - other.clientX, one.clientY - other.clientY) < 4;

/** Whether the second press of a double click counts. The first one may have hit the ground around a button. */
const isMeant = (first: Element, second: Element): boolean =>
  first.matches(BUTTONS) ? first.matches(STEPS) && second.matches(STEPS) : first.contains(second);

function holdKey(event: KeyboardEvent): void {
  // The input method goes on with its own.
  if (isOfWord(event)) event.stopImmediatePropagation();
  else holdRepeated(event);
}

/** Safari tells of the key that takes a word only after that has ended. At the key that saves, a browser would keep its page. */
const isOfWord = (event: KeyboardEvent): boolean => (event.isComposing || event.keyCode === 229) && !isSaveKey(event);

/** A button would begin the same work each time, and then whatever has the focus by then; Escape would close all dialogs. */
function holdRepeated(event: KeyboardEvent): void {
  const { key, repeat, ctrlKey, metaKey, target } = event;
  const isButton = ctrlKey || metaKey || (target instanceof Element && target.matches(PRESSED));
  if (repeat && (key === "Escape" || (key === "Enter" && isButton))) stop(event);
}

function stop(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}
