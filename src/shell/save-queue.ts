export interface SaveQueue {
  /** Settles with the outcome of the first write that began after the call. */
  save(): Promise<void>;
  /** While locked, nothing is written: a restored library must not be overwritten by the one in memory. */
  lock(locked: boolean): void;
}

interface Batch {
  settled: Promise<void>;
  done(): void;
  failed(error: unknown): void;
}

/** One write is in flight at a time; whatever changes meanwhile goes out together in the next one. */
export function createSaveQueue(write: () => Promise<void>, onFailure: (error: unknown) => void): SaveQueue {
  let waiting: Batch | null = null;
  let isWriting = false;
  let isLocked = false;

  async function run(): Promise<void> {
    isWriting = true;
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
    isWriting = false;
  }

  return {
    save() {
      if (isLocked) return Promise.reject(new Error("正在恢复资料库。"));
      waiting ??= newBatch();
      const { settled } = waiting;
      if (!isWriting) void run();
      return settled;
    },
    lock(locked) {
      isLocked = locked;
    },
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
