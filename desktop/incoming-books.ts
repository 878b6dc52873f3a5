import { existsSync } from "node:fs";
import { extname, resolve } from "node:path";
import { readTextFile } from "./files";
import type { MainWindow } from "./main-window";

/**
 * Brings world books that were opened with the application to the main window's page, as soon as there is one. Gives the
 * function that takes the files among a start's arguments.
 */
export function deliverBooks(
  main: MainWindow,
  tell: (message: string, detail: string) => void,
): (args: string[], folder: string) => void {
  const books: string[] = [];
  let delivery = Promise.resolve();
  const deliverFiles = () => (delivery = delivery.then(tellOfBooks));

  async function tellOfBooks(): Promise<void> {
    while (main.isReady() && books.length > 0) {
      try {
        const file = await readTextFile(books[0] ?? "");
        // The page has gone meanwhile: the next one gets the book.
        if (!main.isReady()) return;
        main.mainWindow()?.tell("world:incoming", file);
      } catch (error) {
        tell("无法打开世界书", (error as Error).message);
      }
      books.shift();
    }
  }

  main.whenPageStarts(() => void deliverFiles());
  return (args, folder) => {
    const paths = args.filter(arg => extname(arg).toLowerCase() === ".ltworld").map(arg => resolve(folder, arg));
    const missing = paths.filter(path => !existsSync(path));
    if (missing.length > 0) tell("没有找到世界书", missing.join("\n"));
    books.push(...paths.filter(path => !missing.includes(path)));
    void deliverFiles();
  };
}
