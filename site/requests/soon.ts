/** What is to be done soon, though not at every letter. */
export interface Soon {
  /** It is due: once nobody has said so for a while, and soon enough however often somebody does. */
  ask(): void;
  /** It has been done in another way, or isn't wanted any more. */
  cancel(): void;
  isDue(): boolean;
}

const LONGEST_MS = 2000;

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
      timer = setTimeout(act, Math.min(restMs, waitsSince + LONGEST_MS - Date.now()));
    },
    cancel,
    isDue: () => waitsSince > 0,
  };
  function act(): void {
    cancel();
    task();
  }
}
