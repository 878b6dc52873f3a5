import { openDialog } from "../../kit/dialogs";
import { html } from "../../kit/markup";
import { uiDirection } from "../languages/languages";
import { translateUi } from "../languages/site-texts";
import "./dialog.css";

/**
 * Asks before something that can't be undone. True for the answer that names what will happen; closing the question
 * leaves everything as it is.
 */
export async function ask(question: string, answer = confirmText()): Promise<boolean> {
  const dialog = openDialog(html`
    <dialog class="l-dialog l-small" role="alertdialog" aria-label="${question}" tabindex="-1" ${inLanguage()}>
      <div class="dlg-body"><p>${question}</p></div>
      <footer>
        <button type="button" class="wr-btn" data-close>${cancelText()}</button>
        <button type="button" class="wr-btn danger" data-confirm>${answer}</button>
      </footer>
    </dialog>`);
  dialog.querySelector("[data-confirm]")?.addEventListener("click", () => dialog.close("yes"));
  return isConfirmed(dialog);
}

/** What is written in answer to a question, also when that is closed before it is sent. */
export interface Line {
  text: string;
}

/** Asks for one line, which may be empty. Nothing when the question was closed, by the button that is called `close`. */
export async function askText(question: string, line: Line, close = cancelText()): Promise<string | null> {
  const dialog = openDialog(html`
    <dialog class="l-dialog l-small" aria-label="${question}" tabindex="-1" ${inLanguage()}>
      <form>
        <div class="dlg-body"><label class="ui-field">${question}<input value="${line.text}" translate="no"></label></div>
        <footer>
          <button type="button" class="wr-btn" data-close>${close}</button>
          <button class="wr-btn primary">${confirmText()}</button>
        </footer>
      </form>
    </dialog>`);
  const field = dialog.querySelector("input") as HTMLInputElement;
  field.select();
  field.addEventListener("input", () => {
    line.text = field.value;
  });
  dialog.querySelector("form")?.addEventListener("submit", event => {
    event.preventDefault();
    dialog.close("yes");
  });
  return (await isConfirmed(dialog)) ? field.value : null;
}

/** Once the answer has been used. What has been written since stays. */
export function clearLine(line: Line, used: string): void {
  if (line.text === used) line.text = "";
}

const confirmText = () => translateUi(pageLanguage(), "frame.confirm");
const cancelText = () => translateUi(pageLanguage(), "ip.action.cancel");

/** A page that speaks Chinese only says so, whatever the frame around it speaks. */
export const pageLanguage = (): string => document.getElementById("l-main")?.lang || document.documentElement.lang;

/** The question stands beside that page, and its lines run as there. */
const inLanguage = () => html`lang="${pageLanguage()}" dir="${uiDirection(pageLanguage())}"`;

function isConfirmed(dialog: HTMLDialogElement): Promise<boolean> {
  dialog.addEventListener("keydown", event => {
    // What stands below has nothing to do with its keys.
    event.stopPropagation();
    if (event.key !== "Escape") return;
    event.preventDefault();
    dialog.close();
  });
  return new Promise(resolve => {
    dialog.addEventListener("close", () => resolve(dialog.returnValue === "yes"));
  });
}
