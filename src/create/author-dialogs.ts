import { modal } from "../../kit/dialogs";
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
