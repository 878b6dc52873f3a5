import { modal, sayUnsaved, topmostDialog } from "../../kit/dialogs";
import { fill, html, type Markup } from "../../kit/markup";

/** The one that leads on is marked. */
export type Answer = [key: string, label: string, isPrimary?: boolean];

export const cancel: Answer = ["cancel", "取消"];

/** Gives the key of the button that was pressed, or "cancel" when the dialog was closed in another way. */
export function ask(title: string, content: Markup, answers: Answer[]): Promise<string> {
  const dialog = modal({ title, body: content, cancelLabel: "" });
  const footer = dialog.querySelector("footer") as HTMLElement;
  fill(
    footer,
    html`${answers.map(
      ([key, label, isPrimary]) =>
        html`<button type="button" class="wr-btn ${isPrimary && "primary"}" value="${key}">${label}</button>`,
    )}`,
  );
  footer.hidden = false;
  footer.addEventListener("click", event => {
    const button = (event.target as Element).closest("button");
    if (button) dialog.close(button.value);
  });
  return new Promise(resolve =>
    dialog.addEventListener("close", () => resolve(dialog.returnValue || "cancel"), { once: true }),
  );
}

/** Whether words may go that somebody has written in a playtest, when a button with this label is pressed. */
export async function mayLoseWords(label: string): Promise<boolean> {
  const note = html`<p>试玩不会存档，在其中写下的文字会随它消失。需要的内容请先复制出来。</p>`;
  const answers: Answer[] = [
    ["cancel", "取消", true],
    ["lose", label],
  ];
  return (await ask(label, note, answers)) === "lose";
}

/** Asks before a playtest closes over such words. Gives what closes it. */
export function holdPlaytest(box: HTMLDialogElement, hasWords: () => boolean): () => Promise<void> {
  const close = async () => {
    if (!hasWords() || (await mayLoseWords("结束试玩"))) box.close();
  };
  for (const button of box.querySelectorAll("[data-end]")) button.addEventListener("click", () => void close());
  box.addEventListener("cancel", event => {
    event.preventDefault();
    // Whoever closes the window may have another dialog in front, be it this question.
    if (hasWords() && box !== topmostDialog()) sayUnsaved();
    else void close();
  });
  // The window doesn't close over them, either. Some are written in a dialog above this one.
  const look = () => box.toggleAttribute("data-unsaved", hasWords());
  addEventListener("input", look);
  box.addEventListener("close", () => removeEventListener("input", look));
  return close;
}
