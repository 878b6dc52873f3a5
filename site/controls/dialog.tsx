import { type AriaAttributes, type MouseEvent, type ReactNode, useId, useLayoutEffect, useRef } from "react";
import { letScroll, obeyEscape } from "../../kit/dialogs";
import { dropCaret } from "../../kit/speak";
import { listen } from "../requests/listen";
import { TextButton } from "./pieces";
import "./dialog.css";

interface BoxParts {
  /** Further classes, such as "l-settings" for a large one or "l-small". */
  className?: string;
  /** Called for every road out of the dialog. Whoever draws it then stops drawing it. */
  onClose(): void;
  /** A click beside it changes nothing. */
  staysOpen?: boolean;
  /** The window asks before it closes over the dialog. */
  isUnsaved?: boolean;
  /** The button that closes it has the focus first, in place of a field. */
  beginsAtClose?: boolean;
  /** The body, and a footer where there is something to confirm. */
  children: ReactNode;
}

interface DialogParts extends BoxParts {
  title: ReactNode;
  /** Beside the title. */
  tools?: ReactNode;
  /** Absent where another button closes it. */
  closeLabel?: string;
}

export function Dialog({ title, tools, closeLabel = "关闭", children, ...box }: DialogParts) {
  const titleId = useId();
  return (
    <DialogBox {...box} aria-labelledby={titleId}>
      <header>
        <h2 id={titleId}>{title}</h2>
        {tools}
        {closeLabel && <TextButton onClick={box.onClose}>{closeLabel}</TextButton>}
      </header>
      {children}
    </DialogBox>
  );
}

/** A dialog in front of the page for as long as it is drawn. The focus stays in it, and then goes back to where it was. */
export function DialogBox({
  className = "",
  onClose,
  staysOpen,
  isUnsaved,
  beginsAtClose,
  children,
  ...name
}: BoxParts & AriaAttributes) {
  const box = useRef<HTMLDialogElement>(null);
  const isPressedBeside = useRef(false);
  useLayoutEffect(() => {
    const dialog = box.current;
    if (!dialog) return;
    dialog.showModal();
    const close = beginsAtClose && dialog.querySelector<HTMLElement>("header button:last-child");
    (close || firstPlace(dialog)).focus();
    dropCaret();
    // The browser itself would close a dialog that is at work when the key is pressed a few times.
    const leave = listen({ keydown: event => obeyEscape(dialog, event) });
    return () => {
      leave();
      // Taken from the page while it is open, it would leave the focus nowhere.
      dialog.close();
      dropCaret();
    };
  }, [beginsAtClose]);
  return (
    <dialog
      ref={box}
      className={`l-dialog ${className}`}
      {...name}
      tabIndex={-1}
      data-unsaved={isUnsaved || undefined}
      onCancel={event => {
        // A file field and a fold inside send the same event up.
        if (event.target !== event.currentTarget) return;
        event.preventDefault();
        onClose();
      }}
      onClose={event => {
        const dialog = event.currentTarget;
        if (event.target === dialog && dialog.isConnected && !dialog.open) onClose();
      }}
      onMouseDown={event => {
        isPressedBeside.current = isBeside(event);
      }}
      // A selection that ends beside the dialog is no click beside it.
      onClick={event => {
        if (!staysOpen && isPressedBeside.current && isBeside(event)) onClose();
      }}
      onKeyDown={event => stayWithin(event.currentTarget, event)}
    >
      {children}
    </dialog>
  );
}

/** Between its parts, the dialog is hit itself, and beside it, too. */
function isBeside({ target, currentTarget, clientX, clientY }: MouseEvent<HTMLDialogElement>): boolean {
  const { left, right, top, bottom } = currentTarget.getBoundingClientRect();
  const isInside = clientX >= left && clientX < right && clientY >= top && clientY < bottom;
  return target === currentTarget && !isInside;
}

/** Not the button that closes it, which would be pressed by chance. */
function firstPlace(dialog: HTMLElement): HTMLElement {
  const field = dialog.querySelector<HTMLElement>(FIELD);
  const text = dialog.querySelector<HTMLElement>(".dlg-body");
  if (field || !text || text.scrollHeight <= text.clientHeight) return field ?? dialog;
  letScroll(text);
  return text;
}

const FIELD = ".dlg-body :is(input:not([type=checkbox], [type=range], [type=file]), select, textarea):not(:disabled)";

const CONTROLS = ":is(button, input, select, textarea):not(:disabled), a[href], summary, iframe, [tabindex='0']";

export const controlsIn = (box: HTMLElement): HTMLElement[] =>
  [...box.querySelectorAll<HTMLElement>(CONTROLS)].filter(one => one.checkVisibility());

/** The browser's own order would leave the box after its last control. */
export function stayWithin(box: HTMLElement, event: Pick<KeyboardEvent, "key" | "shiftKey" | "preventDefault">): void {
  if (event.key !== "Tab") return;
  const controls = controlsIn(box);
  const ends = event.shiftKey ? [box, controls[0]] : [controls.at(-1)];
  if (!ends.includes(document.activeElement as HTMLElement)) return;
  event.preventDefault();
  controls.at(event.shiftKey ? -1 : 0)?.focus();
}
