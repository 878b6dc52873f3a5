const PRESSED = "button, summary, a, input, select";
const CONTROLS = `${PRESSED}, label, textarea`;

/** What sends, answers or says ready-made words. */
const ONCE = "[type=submit], [data-confirm], .wr-suggest button";

interface Press {
  /** What was pressed, as it stood there. */
  on: unknown;
  isAtWork: boolean;
}

/** The first one of a double click. */
let first: Press = { on: null, isAtWork: false };

/**
 * What is pressed once is done once: a held key presses many times a second, and a double click also presses what has come in
 * the place of its first button. Quick presses of one button that stays as it is all count. Each entry calls this.
 */
export function pressOnce(): void {
  addEventListener("keydown", holdRepeated, true);
  let pressed: Element | null = null;
  // Nothing has come of a press that missed its button.
  const isOther = () => !!first.on && first.on !== standing(pressed);
  // A label's click is followed by one on its field, which nobody has pressed.
  const note = (event: MouseEvent) => {
    pressed = (event.target as Element).closest(CONTROLS);
    if (event.detail < 2) first = { on: standing(pressed), isAtWork: false };
    // Nor does it take the focus from a field that has just opened, or select a word there.
    if (isOther()) event.preventDefault();
  };
  const hold = (event: MouseEvent) => {
    if (event.detail > 1 && (first.isAtWork || isOther() || (first.on && pressed?.matches(ONCE)))) stop(event);
  };
  addEventListener("mousedown", note, true);
  addEventListener("click", hold, true);
}

/** What the last press has begun isn't begun again by its double click. Gives what ends that. */
export function beginWork(): () => void {
  const press = first;
  press.isAtWork = true;
  return () => {
    press.isAtWork = false;
  };
}

/**
 * A page may draw the same button anew, and give one that stays another meaning. Where a row has gone, the next one has come
 * in its place, perhaps with the same button: there are fewer of them by then.
 */
function standing(control: Element | null): unknown {
  if (!control?.matches("a, button")) return control;
  const name = nameOf(control);
  const alike = [...document.querySelectorAll("a, button")].filter(one => nameOf(one) === name);
  return `${control.closest<HTMLElement>("[data-key]")?.dataset.key} ${alike.length} ${control.outerHTML}`;
}

const nameOf = (control: Element): string => `${control.getAttribute("aria-label")} ${control.textContent}`;

/** A button would begin the same work each time, and then whatever has the focus by then; Escape would close all dialogs. */
function holdRepeated(event: KeyboardEvent): void {
  const { key, repeat, target } = event;
  const isPress = key === "Escape" || (key === "Enter" && target instanceof Element && target.matches(PRESSED));
  if (repeat && isPress) stop(event);
}

function stop(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}
