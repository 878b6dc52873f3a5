import { openDialog } from "../../src/kit/dialogs";
import { html } from "../../src/kit/markup";
import "./dialog.css";

/**
 * Asks before something that can't be undone. True for the answer that names what will happen; closing the question
 * leaves everything as it is.
 */
export function ask(question: string, answer = "确定"): Promise<boolean> {
  return new Promise(resolve => {
    const dialog = openDialog(html`
      <dialog class="l-dialog l-small" role="alertdialog" aria-label="${question}" tabindex="-1">
        <div class="dlg-body"><p>${question}</p></div>
        <footer>
          <button type="button" class="l-btn" data-close>取消</button>
          <button type="button" class="l-btn danger" data-confirm>${answer}</button>
        </footer>
      </dialog>`);
    // What stands below has nothing to do with its keys.
    dialog.addEventListener("keydown", event => event.stopPropagation());
    dialog.querySelector("[data-confirm]")?.addEventListener("click", () => dialog.close("yes"));
    dialog.addEventListener("close", () => resolve(dialog.returnValue === "yes"));
  });
}
