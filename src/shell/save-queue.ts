import type { Touched } from "./library-link";

export interface SaveQueue {
  /**
   * Settles with the outcome of the first write that began after the call. A caller that names the record or list that it
   * has changed, and perhaps its members, saves only that; without a name, everything is compared.
   */
  save(changed?: object, ...members: string[]): Promise<void>;
  /**
   * Refuses every further save, and settles when the running writes have ended: a restored library must not be
   * overwritten by the one in memory.
   */
  lock(): Promise<void>;
  unlock(): void;
  isLocked(): boolean;
}

/** After a write that failed. */
const RETRY_MS = 5000;

interface Batch {
  /** Null when something may have changed anywhere. */
  touched: Map<object, Set<string> | null> | null;
  /** Nobody has asked for it, so nobody is told when it fails once more. */
  isRetry: boolean;
  settled: Promise<void>;
  done(): void;
  failed(error: unknown): void;
}

/** One write is in flight at a time; whatever changes meanwhile goes out together in the next one. */
export function createSaveQueue(
  write: (touched?: Touched) => Promise<void>,
  onFailure: (error: unknown) => void,
): SaveQueue {
  /** What a failed write held belongs to the next one, whatever that is asked for. */
  let hasFailed = false;
  let waiting: Batch | null = null;
  let writing: Promise<void> | null = null;
  let restoreLock = false;
  let retry: ReturnType<typeof setTimeout> | undefined;

  /** Without a further change there would be no other write, though the disk may have room again. */
  function tryAgain(): void {
    if (!hasFailed || restoreLock || writing) return;
    waiting = newBatch(true);
    waiting.settled.catch(() => {});
    writing = run();
  }

  async function run(): Promise<void> {
    // Several changes of one moment belong into one write.
    await null;
    while (waiting) {
      const batch: Batch = waiting;
      waiting = null;
      try {
        await write((!hasFailed && batch.touched) || undefined);
        hasFailed = false;
        batch.done();
      } catch (error) {
        hasFailed = true;
        if (!batch.isRetry) onFailure(error);
        batch.failed(error);
        clearTimeout(retry);
        retry = setTimeout(tryAgain, RETRY_MS);
        // Who was told takes its change back before the next write looks at the library.
        await new Promise(done => setTimeout(done));
      }
    }
    writing = null;
  }

  return {
    save(changed, ...members) {
      if (restoreLock) return Promise.reject(new Error("正在恢复资料库。"));
      waiting ??= newBatch(false);
      waiting.isRetry = false;
      touch(waiting, changed, members);
      const { settled } = waiting;
      writing ??= run();
      return settled;
    },
    async lock() {
      restoreLock = true;
      await writing;
    },
    unlock() {
      restoreLock = false;
    },
    isLocked: () => restoreLock,
  };
}

function touch(batch: Batch, changed: object | undefined, members: string[]): void {
  if (!changed) batch.touched = null;
  if (!changed || !batch.touched) return;
  const before = batch.touched.get(changed);
  const isWhole = members.length === 0 || before === null;
  batch.touched.set(changed, isWhole ? null : new Set([...(before ?? []), ...members]));
}

function newBatch(isRetry: boolean): Batch {
  let done = () => {};
  let failed = (_error: unknown) => {};
  const settled = new Promise<void>((resolve, reject) => {
    done = resolve;
    failed = reject;
  });
  return { touched: new Map(), isRetry, settled, done, failed };
}
