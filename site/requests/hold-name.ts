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
