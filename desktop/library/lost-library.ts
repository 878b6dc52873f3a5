import { open } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { MessageBox } from "../platform/types";
import { keepAsPoint, recoveryPoints, restoreNewest, WAY_BACK } from "./backups";
import { type MendableLibrary, mendable, move, putInPlace, setAside } from "./mend-library";
import { type LibraryStore, openLibrary } from "./storage";
import { DamagedLibrary, hasForeignLog, logAside } from "./storage-database";

interface OpenedLibrary extends MendableLibrary {
  isDamaged: boolean;
  /** What became of the last writes of a killed run, when another computer's library has taken the place since. */
  lastWrites: "kept" | "lost" | null;
}

/** Opens the library. Beside recovery points a damaged file makes room for an empty one, and is kept. */
export async function openOrSetAside(dataFolder: string): Promise<OpenedLibrary> {
  await putInPlace(dataFolder);
  // Where the last run was killed, its log lies beside the library.
  for (const end of ["", "-wal", "-shm"]) await waitForReaders(join(dataFolder, `library.sqlite${end}`));
  const lastWrites = await takeLogAway(dataFolder);
  const sound = openUnlessDamaged(dataFolder);
  if (!sound) {
    // Without a way back it fails, and the failure says what to do.
    if ((await recoveryPoints(dataFolder)).length === 0) openLibrary(dataFolder);
    await setAside(dataFolder);
  }
  return { ...mendable(sound ?? openLibrary(dataFolder), dataFolder), isDamaged: !sound, lastWrites };
}

/** Takes away a log that belongs to another library. What can still be read with it becomes a recovery point. */
async function takeLogAway(dataFolder: string): Promise<OpenedLibrary["lastWrites"]> {
  const path = join(dataFolder, "library.sqlite");
  try {
    if (!hasForeignLog(path)) return null;
  } catch {
    // What is damaged is found below.
    return null;
  }
  try {
    await keepAsPoint(path, dataFolder);
    return "kept";
  } catch (error) {
    console.warn(error);
    return "lost";
  } finally {
    await move(...logAside(path));
  }
}

/** How long others may look at the file before the start is given up. */
const HELD_MS = 5000;

/**
 * On Windows a program that reads a file may let nobody write in it. The database opens it all the same, and would then
 * save nothing until the next start.
 */
async function waitForReaders(path: string): Promise<void> {
  const end = performance.now() + HELD_MS;
  for (;;) {
    try {
      const file = await open(path, "r+");
      return await file.close();
    } catch (cause) {
      // Whatever else is wrong, the database tells.
      if ((cause as NodeJS.ErrnoException).code !== "EBUSY") return;
      if (performance.now() >= end) throw new Error("资料库正被其他程序占用，请稍后再试。", { cause });
      await pause(50);
    }
  }
}

/** Gives no error that would keep what holds the file open. */
function openUnlessDamaged(dataFolder: string): LibraryStore | null {
  try {
    return openLibrary(dataFolder);
  } catch (error) {
    if (error instanceof DamagedLibrary) return null;
    throw error;
  }
}

interface OfferParts extends OpenedLibrary {
  dataFolder: string;
  catalogRevision: string;
  /** Settles with the index of the chosen button. */
  ask(box: MessageBox): Promise<number>;
  tell(message: string, detail: string): void;
}

/**
 * A library that is empty beside recovery points has lost something, and one that fails its own check may refuse what is
 * written later. The user hears of it before a page sees the library, and can have the newest point back.
 */
export async function offerRecovery(parts: OfferParts): Promise<void> {
  const { library, mend, writeAnew, isDamaged, lastWrites, dataFolder, catalogRevision, ask, tell } = parts;
  if (lastWrites) {
    const fate = lastWrites === "kept" ? `已存为恢复点。${WAY_BACK}` : "可能没有保住。";
    tell("资料库是从别处放进来的", `软件上次在这台电脑上没有正常关闭，当时最后写下的内容${fate}`);
  }
  const gone = await mend().catch(({ message }: Error) => {
    // What is said below needn't be said twice.
    if (message !== library.problem()) tell("资料库文件有一处损坏，没有修好", message);
    return null;
  });
  if (gone !== null) {
    const pictures = gone ? `有 ${gone} 份图片或声音没有找回，其余资料都在。` : "资料都在。";
    tell("资料库文件有一处损坏，已经重新写好", `${pictures}损坏的文件另外保留。`);
  }
  const problem = library.problem();
  if (library.settings() && !problem) return;
  const points = await recoveryPoints(dataFolder);
  const [newest] = points;
  if (!newest) {
    if (problem) tell("资料库有一处不完整", problem);
    return;
  }
  const offer = `可以恢复 ${momentOf(newest.time)} 的资料。`;
  const [message, detail, other] = problem
    ? ["资料库有一处不完整", `${problem}${offer}现在的资料库文件会另外保留。`, "继续使用"]
    : isDamaged
      ? ["资料库文件已损坏", `${offer}损坏的文件会另外保留，模型密钥需要重新填写。`, "从头开始"]
      : ["资料库是空的", `资料目录里还有恢复点，${offer}`, "从头开始"];
  // An empty library has nothing to lose by a restore.
  const cancel = problem ? 0 : 1;
  if ((await ask({ message, detail, buttons: [other, "恢复资料"], cancel })) === 0) return;
  try {
    let used = newest;
    const restore = async (into: LibraryStore) => {
      used = await restoreNewest(into, points, catalogRevision);
    };
    await (problem ? writeAnew(restore) : restore(library));
    if (used !== newest) tell("最近的恢复点未能恢复", `恢复的是 ${momentOf(used.time)} 的资料。${ARE_KEPT}`);
  } catch (error) {
    tell("恢复点未能恢复", `${(error as Error).message}\n${ARE_KEPT}`);
  }
}

const ARE_KEPT = "恢复点还在资料目录的 recovery 文件夹里。";

const momentOf = (time: Date): string => time.toLocaleString("zh-CN", { dateStyle: "long", timeStyle: "short" });
