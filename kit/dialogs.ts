import type { Settings } from "../contract/library";
import { failureText, showFailure } from "./failures";
import { icon } from "./icons";
import { element, html, Markup, nothing } from "./markup";
import type { ModalOptions, PageContext } from "./page-context";
import { dropCaret } from "./speak";
import { closeByWayBack } from "./way-back";

const NOTICE_MS = 4100;

/** The return value of a dialog whose entries have been taken. */
export const SENT = "sent";

/** The button that does what a dialog asks about. */
const ANSWER = "[data-confirm], [type=submit]";

/** Of closed forms whose words are kept; the oldest go first. */
const MOST_FORMS = 100;

/** A notice in the corner; it goes by itself. */
export function toast(message: unknown, kind: "" | "error" = ""): void {
  const notices = document.getElementById("notices");
  if (!notices) return;
  const words = failureText(message);
  // What stands there may have been translated.
  const notice = element(html`<p class="notice ${kind}" dir="auto" data-words="${words}">${words}</p>`);
  const same = [...notices.querySelectorAll<HTMLElement>("p")].find(one => one.dataset.words === words);
  same?.remove();
  raise(notices);
  notices.append(notice);
  removeSeen(notice);
}

/** What has happened while nobody could see the window stands there when somebody comes back. */
function removeSeen(notice: HTMLElement): void {
  setTimeout(() => {
    if (document.hidden) document.addEventListener("visibilitychange", () => removeSeen(notice), { once: true });
    else notice.remove();
  }, NOTICE_MS);
}

/** Under an open dialog nobody would see or hear the notices, so they stand in the topmost one. */
function raise(notices: HTMLElement): void {
  const dialog = topmostDialog();
  const place = dialog ?? document.body;
  // Moved without need, they would be read out once more.
  if (notices.parentElement === place) return;
  place.append(notices);
  dialog?.addEventListener("close", () => raise(notices), { once: true });
}

export const topmostDialog = () => [...document.querySelectorAll<HTMLDialogElement>("dialog[open]")].at(-1);

export function modal({ title, body, confirmLabel, onConfirm, cancelLabel = "关闭" }: ModalOptions): HTMLDialogElement {
  const titleId = `dialog-${crypto.randomUUID()}`;
  // A mere group for the body would let the screen reader Orca go to each new drop-down field in it.
  const markup = html`
    <dialog class="l-dialog" aria-labelledby="${titleId}" tabindex="-1">
      <header>
        <h2 id="${titleId}">${title}</h2>
        <button type="button" class="l-close" data-close aria-label="关闭">${icon("x", 18)}</button>
      </header>
      <section class="dlg-body">${body instanceof Markup ? body : nothing}</section>
      <footer ${!cancelLabel && !confirmLabel && "hidden"}>
        ${cancelLabel && html`<button type="button" class="wr-btn" data-close>${cancelLabel}</button>`}
        ${confirmLabel && html`<button type="button" class="wr-btn primary" data-confirm>${confirmLabel}</button>`}
      </footer>
    </dialog>`;
  const dialog = openDialog(markup, body instanceof Element ? body : undefined);
  const confirm = dialog.querySelector<HTMLButtonElement>("[data-confirm]");
  confirm?.addEventListener(
    "click",
    () =>
      void workInDialog(dialog, confirm, async () => {
        if ((await onConfirm?.(dialog)) !== false) dialog.close(SENT);
      }),
  );
  return dialog;
}

/** Shows a dialog until it is closed, by whichever road. An element given as content stands in its body. */
export function openDialog(markup: Markup, content?: Element): HTMLDialogElement {
  const dialog = element<HTMLDialogElement>(markup);
  if (content) dialog.querySelector(".dlg-body")?.append(content);
  for (const button of dialog.querySelectorAll("[data-close]")) button.addEventListener("click", () => dialog.close());
  const closeByKey = (event: KeyboardEvent) => obeyEscape(dialog, event);
  addEventListener("keydown", closeByKey);
  const goOn = rememberPlace();
  dialog.addEventListener("close", () => {
    removeEventListener("keydown", closeByKey);
    endWayBack();
    dialog.remove();
    goOn();
    dropCaret();
  });
  // The browser's own Escape closes even a dialog that refuses, when it is pressed twice.
  dialog.setAttribute("closedby", "none");
  document.body.append(dialog);
  dialog.showModal();
  const endWayBack = closeByWayBack(() => askToClose(dialog));
  focusFirstField(dialog);
  dropCaret();
  return dialog;
}

/** A dialog that has to stay prevents its "cancel" event. */
export function obeyEscape(dialog: HTMLDialogElement, event: KeyboardEvent): void {
  if (event.key !== "Escape" || event.defaultPrevented || dialog !== topmostDialog()) return;
  if (emptiesSearch(event)) return;
  event.preventDefault();
  askToClose(dialog);
}

/** Whether the browser takes Escape for itself. */
export const emptiesSearch = ({ target }: KeyboardEvent): boolean =>
  target instanceof HTMLInputElement && target.type === "search" && target.value !== "";

function askToClose(dialog: HTMLDialogElement): void {
  if (dialog.dispatchEvent(new Event("cancel", { cancelable: true }))) dialog.close();
}

/** Runs what a dialog's button does, once at a time. */
export async function workInDialog(
  dialog: HTMLDialogElement,
  button: HTMLButtonElement,
  task: () => Promise<unknown>,
): Promise<void> {
  if (button.disabled) return;
  dialog.querySelector(".dlg-body > .dlg-alert")?.remove();
  try {
    await whileResting(button, task);
  } catch (error) {
    showInDialog(dialog, error);
  }
}

/** A button can't be pressed while its task runs. */
export async function whileResting(button: HTMLButtonElement, task: () => Promise<unknown>): Promise<void> {
  const giveBack = holdFocus();
  button.disabled = true;
  try {
    await task();
  } finally {
    button.disabled = false;
    giveBack();
  }
}

/** A button that rests loses the focus. Afterwards it gets that back, unless the user has gone on. */
export function holdFocus(): () => void {
  const button = document.activeElement as HTMLElement | null;
  return () => {
    if (document.activeElement === document.body) button?.focus({ preventScroll: true });
  };
}

/** For a dialog whose answer can't be taken back. */
export function asDanger(dialog: HTMLDialogElement): void {
  const answer = dialog.querySelector(ANSWER);
  answer?.classList.remove("primary");
  answer?.classList.add("danger");
  const body = dialog.querySelector(".dlg-body");
  if (!body) return;
  body.id ||= `about-${crypto.randomUUID()}`;
  dialog.setAttribute("aria-describedby", body.id);
}

/** What went wrong stands in the dialog, or in the corner when that has been closed meanwhile. */
export function showInDialog(dialog: HTMLDialogElement, error: unknown): void {
  if (!dialog.open) {
    showFailure({ toast }, error);
    return;
  }
  const body = dialog.querySelector(".dlg-body") ?? dialog;
  const alert = body.querySelector(":scope > .dlg-alert") ?? element(html`<p class="dlg-alert" role="alert"></p>`);
  body.append(alert);
  alert.textContent = failureText(error);
}

/** The window doesn't close over a text that is being written in a dialog. */
function holdWindow(dialog: HTMLDialogElement): void {
  dialog.addEventListener("input", ({ target }) => {
    if (target instanceof HTMLTextAreaElement) dialog.setAttribute("data-unsaved", "");
  });
  // Where the dialog stays, somebody wanted to close the window.
  dialog.addEventListener("cancel", () =>
    queueMicrotask(() => {
      if (dialog.open && dialog.hasAttribute("data-unsaved")) sayUnsaved();
    }),
  );
}

/** To somebody who wanted to close the window. */
export const sayUnsaved = (): void => toast("对话框里的文字还没有保存或发送。请先完成，或关闭对话框。");

/** Where the words of closed forms are kept. */
export interface EntryKeeper {
  db: { settings: Pick<Settings, "unsentEntries"> };
  save: PageContext["save"];
}

/**
 * Whoever closes a form by mistake, or loses it with the application, finds it again as they left it, for the words in it.
 * Without any it begins anew with what is stored, as an emptied field always does: nothing that was dropped is saved with
 * the next change. `about` is the id of what the form belongs to.
 */
export function keepEntries({ db: { settings }, save }: EntryKeeper, dialog: HTMLDialogElement, about: string): void {
  // What somebody vouches for, they vouch for anew.
  const all = dialog.querySelectorAll<HTMLInputElement>(
    ".dlg-body :is(input:not([type=checkbox][required], .ui-secret), select, textarea)",
  );
  // A choice may bring more of them into sight. In what is hidden or folded away nobody would see old words.
  const fields = [...all].filter(field => !field.closest("[hidden], details:not([open])"));
  const form = [about, dialog.querySelector("h2")?.textContent].join();
  const left = settings.unsentEntries?.[form] ?? {};
  /** Words that wait until nothing else stands in their field. */
  const waiting: typeof left = {};
  const stored = fields.map(field => ({ field, name: nameOf(field), over: heldIn(field) }));
  for (const { field, name, over } of stored) {
    const entry = left[name];
    if (!entry) continue;
    // Older words don't cover what was stored since, such as a rule that a task has added to a post.
    const isCovered = !["", entry.over].includes(over) && !field.matches("[data-proposed]");
    if (isCovered && !isChoice(field)) waiting[name] = entry;
    if (isCovered || !canHold(field, entry.text)) continue;
    if (isTick(field)) field.checked = entry.text === TICKED;
    else field.value = entry.text;
    field.dispatchEvent(new Event("change", { bubbles: true }));
    // Nobody should save by chance what they have left behind.
    if (!isChoice(field)) field.focus();
  }
  holdWindow(dialog);
  const keep = () => {
    const changed = stored.filter(({ field, over }) => !["", over].includes(heldIn(field)));
    const hasWords = Object.keys(waiting).length > 0 || changed.some(({ field }) => !isChoice(field));
    const { [form]: before, ...forms } = settings.unsentEntries ?? {};
    if (!before && !hasWords) return;
    if (hasWords && dialog.returnValue !== SENT) {
      const entries = changed.map(({ field, name, over }) => [name, { text: heldIn(field), over }]);
      forms[form] = { ...waiting, ...Object.fromEntries(entries) };
    }
    settings.unsentEntries = Object.fromEntries(Object.entries(forms).slice(-MOST_FORMS));
    // The save queue tells the user of a failure.
    save(settings, "unsentEntries").catch(() => {});
  };
  dialog.addEventListener("input", keep);
  dialog.addEventListener("close", keep);
}

type Field = HTMLInputElement | HTMLSelectElement;

const isTick = ({ type }: Field): boolean => type === "checkbox";
const isChoice = (field: Field): boolean => isTick(field) || field instanceof HTMLSelectElement;

const TICKED = "ticked";
const heldIn = (field: HTMLInputElement): string => (isTick(field) ? (field.checked ? TICKED : "empty") : field.value);

/** Several boxes have one name, and where a list has changed, another one has come in its place. */
const nameOf = (field: Field): string =>
  isTick(field) ? [field.name, field.value, field.closest("label")?.textContent].join(" ") : field.name;

const canHold = (field: Field, value: string): boolean =>
  !(field instanceof HTMLSelectElement) || [...field.options].some(option => option.value === value);

/**
 * Without a field the dialog itself takes the focus, so that no button is pressed by chance. A proposed name is
 * selected, so that another one can be typed at once; a longer text is gone on with.
 */
function focusFirstField(dialog: HTMLDialogElement): void {
  const field = dialog.querySelector<HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement>(
    ".dlg-body :is(input, select, textarea):not([type=hidden], .ui-hidden, :disabled)",
  );
  const text = dialog.querySelector<HTMLElement>(".dlg-body");
  const isLong = !field && text && text.scrollHeight > text.clientHeight;
  if (isLong) letScroll(text);
  (field ?? (isLong ? text : dialog)).focus();
  if (field instanceof HTMLInputElement) field.select();
  if (field instanceof HTMLTextAreaElement) field.setSelectionRange(field.value.length, field.value.length);
}

/** The keys that scroll a dialog's text work where the focus is. Without a name it would be read out as a whole, or not at all. */
export function letScroll(text: HTMLElement): void {
  text.tabIndex = 0;
  text.role = "group";
  text.ariaLabel = text.closest("dialog")?.querySelector("h2")?.textContent ?? null;
}

/** When what has the focus is gone afterwards, the page takes it, or the same button of the next row in its list. */
export function rememberPlace(): () => void {
  const button = document.activeElement;
  const name = button?.getAttribute("data-act");
  const beside: (Element | null)[] = [];
  for (let at = button; name && at && at !== document.body; at = at.parentElement)
    beside.push(at.nextElementSibling, at.previousElementSibling);
  return () => {
    if (button?.isConnected || !document.activeElement?.matches("body, .wr-stage")) return;
    const others = beside.map(one => one?.isConnected && one.querySelector<HTMLElement>(`[data-act="${name}"]`));
    focusPage();
    others.find(one => !!one)?.focus();
  };
}

/** The keyboard goes on at the beginning of the page in front. */
export const focusPage = (): void =>
  document.querySelector<HTMLElement>(".module:not([hidden]) > .wr-stage")?.focus({ preventScroll: true });

/**
 * After a dialog the browser gives a text field its focus back without its caret, and typing would do nothing. Where
 * the page has changed meanwhile and what opened the dialog is gone, the page or the dialog below takes the focus.
 */
export function returnFocus(): void {
  const field = document.activeElement;
  // The browser may still name a field of the dialog that has closed.
  if (field === document.body || !field?.checkVisibility()) {
    const dialog = topmostDialog();
    if (dialog) dialog.focus({ preventScroll: true });
    else focusPage();
    return;
  }
  if (!(field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)) return;
  field.blur();
  field.focus({ preventScroll: true });
}
