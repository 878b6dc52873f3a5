/** What is to be done soon, though not at every letter. */
export interface Soon {
  /** It is due: once nobody has said so for a while, and within two seconds however often somebody does. */
  ask(): void;
  /** It has been done in another way, or isn't wanted any more. */
  cancel(): void;
}

const LONGEST_WAIT_MS = 2000;

export function soon(restMs: number, task: () => unknown): Soon {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let waitsSince = 0;
  function cancel(): void {
    clearTimeout(timer);
    waitsSince = 0;
  }
  return {
    ask() {
      clearTimeout(timer);
      waitsSince ||= Date.now();
      timer = setTimeout(act, Math.min(restMs, waitsSince + LONGEST_WAIT_MS - Date.now()));
    },
    cancel,
  };
  function act(): void {
    cancel();
    task();
  }
}
