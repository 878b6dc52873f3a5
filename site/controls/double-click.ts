const CONTROLS = "a, button, summary, label, input, select, textarea";

/**
 * A double click also presses what has come in the place of its first button: the post below a form that was sent, the next
 * report of a list, the ground of a dialog that has just opened. Only the first press counts there. Each entry calls this
 * once.
 */
export function holdDoubleClicks(): void {
  let pressed: Element | null = null;
  let isOther = false;
  // A label's click is followed by one on its field, which nobody has pressed.
  const note = (event: MouseEvent) => {
    const { target, detail } = event;
    const control = target instanceof Element ? target.closest(CONTROLS) : null;
    if (detail < 2) pressed = control;
    // Nothing has come of a press that missed its button.
    isOther = !!pressed && control !== pressed;
    // Nor does it take the focus from a field that has just opened, or select a word there.
    if (isOther) event.preventDefault();
  };
  const hold = (event: MouseEvent) => {
    if (event.detail < 2 || !isOther) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  addEventListener("mousedown", note, true);
  addEventListener("click", hold, true);
}
