import { isSaveKey, stepOfKey } from "./save-key";
import { goStep, isTyping, noteStep, type TextSteps } from "./text-steps";

/** The novel editor is a script of its own, and has this module once more. */
const written = Symbol.for("written");

/**
 * It belongs to one text: the page gives that of another record a field of its own, by `key` or `data-key`. Where one stays for
 * several, `data-text-of` says whose text it shows.
 */
type TextField = (HTMLInputElement | HTMLTextAreaElement) & { [written]?: Written };

interface Written extends TextSteps {
  /** With all steps so far. A word that is being composed is none yet. */
  text: string;
  /** What stood in the field last, with such a word. */
  shown: string;
  of?: string;
}

/**
 * Takes back what was done last in the text field where the writer is, and does it again. Chromium would go to the field that
 * was written in last, and doesn't bring back what was put in the place of a text that ends with an empty line. Each entry
 * calls this, after `pressOnce`.
 */
export function stepByField(): void {
  const press = (event: KeyboardEvent) => {
    const step = stepOfKey(event);
    if (!step || !isTextField(event.target)) return;
    event.preventDefault();
    go(step === "forth");
  };
  addEventListener("keydown", press, true);
  addEventListener("beforeinput", prepare, true);
  addEventListener("input", correct, true);
  // By then the page has made of it what it takes.
  for (const type of ["input", "compositionend", "dragend"] as const) addEventListener(type, note);
  for (const type of ["keydown", "pointerdown", "focusout"]) addEventListener(type, endTyping);
}

/** What is typed after a look elsewhere, from another place or after a key that saves or sends is a step of its own. */
function endTyping(event: Event): void {
  const last = isTextField(event.target) && event.target[written]?.done.at(-1);
  const isOfText =
    event instanceof KeyboardEvent &&
    !(event.defaultPrevented || isSaveKey(event) || /^(Arrow|Home|End|Page)/.test(event.key));
  if (last && !isOfText) last.isOpen = false;
}

/** From the browser's menu, which is about the field that was written in last. */
const isStep = ({ inputType }: Partial<InputEvent>): boolean => !!inputType?.startsWith("history");

function prepare(event: InputEvent): void {
  const { target: field, inputType } = event;
  if (!isTextField(field)) return;
  stepsOf(field);
  if (!isStep(event) || field === document.activeElement) return;
  event.preventDefault();
  go(inputType === "historyRedo");
}

/** What the browser has put there may be wrong. Kept from it, it would offer no way forth again. */
function correct(event: Partial<InputEvent> & Event): void {
  const { target: field, inputType } = event;
  if (!isStep(event) || !isTextField(field)) return;
  event.stopImmediatePropagation();
  field.setRangeText(field[written]?.shown ?? field.value, 0, field.value.length);
  go(inputType === "historyRedo");
}

/** Puts a text into a field as if its writer had done it: the page hears of it, and it can be taken back. */
export function writeInto(field: TextField, text: string, caret = text.length): void {
  stepsOf(field);
  put(field, text, caret);
  note({ target: field });
  tell(field);
}

/** Shows in a field what its page has made of the text, such as by its own step back. It can be taken back here too. */
export function showText(field: TextField, text: string): void {
  const steps = stepsOf(field);
  field.value = text;
  noteStep(steps, steps.text, field.value, 0, true);
  steps.text = steps.shown = field.value;
}

/** Puts behind a text what its writer has no part in. Their own steps stay. */
export function addBehind(field: TextField, text: string): void {
  const steps = stepsOf(field);
  field.setRangeText(text, field.value.length, field.value.length, "preserve");
  steps.text += text;
  steps.shown += text;
}

/** Those that tell where the caret is. A number or a date is left to the browser. */
const isTextField = (target: unknown): target is TextField =>
  target instanceof HTMLTextAreaElement || (target instanceof HTMLInputElement && target.selectionStart !== null);

/** What the page has changed, such as for another window, isn't taken back here. */
function stepsOf(field: TextField): Written {
  const { value, dataset } = field;
  const known = field[written];
  if (known?.shown === value && known.of === dataset.textOf) return known;
  field[written] = { done: [], undone: [], text: value, shown: value, of: dataset.textOf };
  return field[written];
}

function note(event: Partial<InputEvent>): void {
  const { target: field, isComposing, inputType, data } = event;
  if (!isTextField(field)) return;
  const steps = field[written] ?? stepsOf(field);
  steps.shown = field.value;
  // What is dragged away comes back together with where it was dropped.
  if (!isComposing && inputType !== "deleteByDrag") take(field, steps, isTyping(event), data?.length);
}

function take(field: TextField, steps: Written, isTyped: boolean, length = 0): void {
  const caret = field.selectionEnd ?? 0;
  if (steps.text !== steps.shown) noteStep(steps, steps.text, steps.shown, caret, isTyped, caret - length);
  steps.text = steps.shown;
}

function go(isForth: boolean): void {
  const field = document.activeElement;
  if (!isTextField(field) || field.readOnly) return;
  const steps = stepsOf(field);
  // A word that is being composed can come again.
  take(field, steps, false);
  const step = goStep(steps, isForth, steps.text);
  if (!step) return;
  put(field, step.text, step.caret);
  steps.text = steps.shown = step.text;
  tell(field);
}

function put(field: TextField, text: string, caret: number): void {
  // React would take a new `value` for its own.
  field.setRangeText(text, 0, field.value.length);
  field.setSelectionRange(caret, caret);
}

function tell(field: TextField): void {
  field.dispatchEvent(new InputEvent("input", { bubbles: true }));
  if (field === document.activeElement) showCaret(field);
  field.addEventListener("blur", tellChange, { capture: true, once: true });
}

/** The browser itself tells only of what was typed. */
const tellChange = ({ target }: Event): unknown => target?.dispatchEvent(new Event("change", { bubbles: true }));

/** The browser brings a caret into sight that comes with the focus. For the page, that has never gone. */
function showCaret(field: TextField): void {
  const types = ["change", "blur", "focusout", "focus", "focusin"];
  const hide = (event: Event) => event.stopImmediatePropagation();
  for (const type of types) addEventListener(type, hide, true);
  field.blur();
  field.focus();
  for (const type of types) removeEventListener(type, hide, true);
}
