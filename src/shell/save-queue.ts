export interface SaveQueue {
  /** Settles with the outcome of the first write that began after the call. */
  save(): Promise<void>;
  /**
   * Refuses every further save, and settles when the running writes have ended: a restored library must not be
   * overwritten by the one in memory.
   */
  lock(): Promise<void>;
  unlock(): void;
  isLocked(): boolean;
}

interface Batch {
  settled: Promise<void>;
  done(): void;
  failed(error: unknown): void;
}

/** One write is in flight at a time; whatever changes meanwhile goes out together in the next one. */
export function createSaveQueue(write: () => Promise<void>, onFailure: (error: unknown) => void): SaveQueue {
  let waiting: Batch | null = null;
  let writing: Promise<void> | null = null;
  let isLocked = false;

  async function run(): Promise<void> {
    // Several changes of one moment belong into one write.
    await null;
    while (waiting) {
      const batch: Batch = waiting;
      waiting = null;
      try {
        await write();
        batch.done();
      } catch (error) {
        onFailure(error);
        batch.failed(error);
      }
    }
    writing = null;
  }

  return {
    save() {
      if (isLocked) return Promise.reject(new Error("正在恢复资料库。"));
      waiting ??= newBatch();
      const { settled } = waiting;
      writing ??= run();
      return settled;
    },
    async lock() {
      isLocked = true;
      await writing;
    },
    unlock() {
      isLocked = false;
    },
    isLocked: () => isLocked,
  };
}

function newBatch(): Batch {
  let done = () => {};
  let failed = (_error: unknown) => {};
  const settled = new Promise<void>((resolve, reject) => {
    done = resolve;
    failed = reject;
  });
  return { settled, done, failed };
}
