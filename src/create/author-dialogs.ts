import { modal, showInDialog } from "../kit/dialogs";
import { markShown } from "../kit/failures";
import { fill, html, type Markup } from "../kit/markup";
import type { PageContext } from "../kit/page-context";
import { dialog } from "../kit/world-ui";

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
        html`<button type="button" class="l-btn ${isPrimary && "gold"}" value="${key}">${label}</button>`,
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

/** A form that stays open with what is wrong in it. */
export function authorForm(
  ctx: PageContext,
  title: string,
  body: Markup,
  onSubmit?: (form: FormData) => unknown,
  submitLabel?: string,
): HTMLDialogElement {
  const submit = async (form: FormData, box: HTMLDialogElement) => {
    box.querySelector(".dlg-alert")?.remove();
    try {
      await onSubmit?.(form);
    } catch (error) {
      showInDialog(box, error);
      markShown(error);
      throw error;
    }
  };
  return dialog(ctx, title, body, onSubmit && submit, submitLabel);
}
