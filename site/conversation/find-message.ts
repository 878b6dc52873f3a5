/** Waits until a message stands on the page: it may still be drawn. Nothing when it has gone. */
export async function findMessage(id: string): Promise<HTMLElement | null> {
  for (let frame = 0; frame < 20; frame++) {
    const found = document.querySelector<HTMLElement>(`[data-session-message="${CSS.escape(id)}"]`);
    if (found) return found;
    await new Promise(requestAnimationFrame);
  }
  return null;
}

const SETTLING_FRAMES = 5;

export function goToMessage(message: HTMLElement): void {
  message.tabIndex = -1;
  message.focus({ preventScroll: true });
  showPlace(message);
}

/** Messages around it may get their real heights only when they come near, so it is gone to again while they settle. */
export function showPlace(message: HTMLElement): void {
  const go = (framesLeft: number) => {
    const isLong = message.offsetHeight > innerHeight / 2;
    message.scrollIntoView({ block: isLong ? "start" : "center", behavior: "instant" });
    if (framesLeft > 0) requestAnimationFrame(() => go(framesLeft - 1));
  };
  go(SETTLING_FRAMES);
}
