const PRESSED = "button, summary, a, input, select";

/**
 * A key that is held presses many times a second: a button would begin the same work each time, and then whatever has the
 * focus by then; Escape would close one dialog after the other. Here both press once.
 */
export function pressOnce(): void {
  const listen = (event: KeyboardEvent) => {
    const { key, repeat, target } = event;
    const isPress = key === "Escape" || (key === "Enter" && target instanceof Element && target.matches(PRESSED));
    if (!repeat || !isPress) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  addEventListener("keydown", listen, true);
}
