import { existsSync } from "node:fs";
import { readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { keepAsPoint, type Recovery, WAY_BACK } from "./backups";
import type { LibraryStore } from "./storage";

const LOOK_MS = 5000;
/** The machine may lose its power before the last window is closed. */
const KEEP_MS = 10 * 60_000;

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
  let point: string | null = null;

  async function keep(): Promise<void> {
    const revision = library.load()?.revision;
    if (revision === kept) return;
    const earlier = point;
    point = await library.freeze(stored => recovery("另存", stored));
    kept = revision;
    if (earlier) await rm(earlier, { force: true }).catch(console.warn);
  }

  let timer = setInterval(() => {
    if (!library.isDisplaced()) return;
    clearInterval(timer);
    timer = setInterval(() => void keep().catch(console.warn), KEEP_MS);
    keep().then(
      () => tell(REPLACED, `${NEXT_START}这里的资料已存为恢复点，此后每十分钟和关闭时再存一次。${WAY_BACK}`),
      (error: Error) =>
        tell(REPLACED, `${error.message}\n这里的资料还没有存为恢复点，请先导出个人备份。\n${NEXT_START}`),
    );
  }, LOOK_MS);

  return async () => {
    clearInterval(timer);
    if (library.isDisplaced()) await keep();
  };
}

/** `library (conflicted copy).sqlite`, `library.sync-conflict-….sqlite` and the like, but not what was set aside here. */
const OTHERS = /^library(?!-\d{4}-\d\d-\d\dT[\d-]+Z\.).+\.sqlite$/;

/**
 * When two computers have written at once, such a program leaves one of the libraries under another name, where no dialog
 * offers it. A recovery point of the time when it was written last holds the same.
 */
export async function keepOthers({ dataFolder, tell }: { dataFolder: string } & Pick<PlaceParts, "tell">) {
  for (const name of (await readdir(dataFolder)).filter(name => OTHERS.test(name))) {
    const path = join(dataFolder, name);
    // Reading makes them.
    const remains = [`${path}-wal`, `${path}-shm`].filter(path => !existsSync(path));
    try {
      if (await keepAsPoint(path, dataFolder, (await stat(path)).mtime))
        tell("资料目录里有另一份资料库", othersNote(name));
    } catch (error) {
      console.warn(error);
    }
    for (const one of remains) await rm(one, { force: true });
  }
}

const othersNote = (name: string): string =>
  `「${name}」可能是同步文件夹时留下的：两台电脑都写了新内容。它已存为恢复点。${WAY_BACK}`;

const REPLACED = "资料库文件被其他程序换掉或移走了";
const NEXT_START = "可能是同步文件夹的程序。请关闭软件再打开，看到的是现在放在那里的资料。";
