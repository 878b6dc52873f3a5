import type { Recovery } from "./backups";
import type { LibraryStore } from "./storage";

const LOOK_MS = 5000;

interface PlaceParts {
  library: LibraryStore;
  recovery: Recovery;
  /** Tells the user without holding up anything. */
  tell(message: string, detail: string): void;
}

/**
 * A program that synchronises folders may put the library of another computer in the place of the open one. What is saved
 * from then on would go with the last window, so it becomes a recovery point, and the user hears of it at once. Gives what
 * is to be done before the library is closed.
 */
export function watchPlace({ library, recovery, tell }: PlaceParts): () => Promise<void> {
  let kept: string | undefined;

  async function keep(): Promise<void> {
    const revision = library.load()?.revision;
    if (revision === kept) return;
    await library.freeze(stored => recovery("恢复前", stored));
    kept = revision;
  }

  const timer = setInterval(() => {
    if (!library.isDisplaced()) return;
    clearInterval(timer);
    keep().then(
      () => tell(REPLACED, `${NEXT_START}这里的资料已存为恢复点，关闭时会再存一次，可以在设置的「备份与资料」中取回。`),
      (error: Error) => tell(REPLACED, `${error.message}\n这里的资料还没有存为恢复点，请先导出个人备份。${NEXT_START}`),
    );
  }, LOOK_MS);

  return async () => {
    clearInterval(timer);
    if (library.isDisplaced()) await keep();
  };
}

const REPLACED = "资料库文件被其他程序换掉或移走了";
const NEXT_START = "可能是同步文件夹的程序。关闭软件再打开，看到的是现在放在那里的资料。";
