/** Waits until a message stands on the page: it may still be drawn. Nothing when it has gone. */
export async function findMessage(id: string): Promise<HTMLElement | null> {
  for (let frame = 0; frame < 20; frame++) {
    const found = document.querySelector<HTMLElement>(`[data-session-message="${CSS.escape(id)}"]`);
    if (found) return found;
    await new Promise(requestAnimationFrame);
  }
  return null;
}

export function goToMessage(message: HTMLElement): void {
  message.tabIndex = -1;
  message.focus({ preventScroll: true });
  message.scrollIntoView({ block: "center", behavior: "instant" });
}
