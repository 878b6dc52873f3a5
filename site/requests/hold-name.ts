/** Waits for a page that is just leaving, which takes seconds on a busy machine, but not for one that stays. */
export const onceLeft = (): LockOptions => ({ signal: AbortSignal.timeout(15_000) });

/**
 * Holds a name, which no other page of this browser can hold meanwhile. Gives what lets go of it; the end of the page does so
 * too. Null when somebody else holds it, or when it isn't free before the signal ends the wait.
 */
export const holdName = (name: string, wishes: LockOptions = { ifAvailable: true }): Promise<(() => void) | null> =>
  new Promise(tell => {
    const hold = async () =>
      navigator.locks.request(name, wishes, lock => (lock ? new Promise<void>(tell) : tell(null)));
    hold().catch(() => tell(null)); // a browser that keeps nothing for the page may refuse this too
  });

/** What the browser's pages hold by now. One that waits for a name has it for a moment, too, but shares it. */
export async function heldNames(): Promise<string[]> {
  try {
    const { held = [] } = await navigator.locks.query();
    return held.filter(({ mode }) => mode === "exclusive").map(({ name = "" }) => name);
  } catch {
    return []; // a browser that keeps nothing for the page may refuse this too
  }
}

/** Settles when no page holds the name any more. */
export const onceFree = (name: string): Promise<void> => navigator.locks.request(name, { mode: "shared" }, () => {});
