import type { TextFile } from "../../contract/bridge";
import { readText } from "../../contract/text-encoding";
import { failureText } from "../../kit/failures";

const LARGEST_FILE = 64 * 1024 * 1024;

/** World books dropped anywhere on the window come in one after another. */
export function acceptDroppedBooks(
  importWorld: (file: TextFile) => Promise<unknown>,
  toast: (message: string, kind: "error") => void,
): void {
  const hasFiles = (event: DragEvent) => !!event.dataTransfer?.types.includes("Files");
  const accept = (event: DragEvent) => {
    if (!event.dataTransfer || !hasFiles(event) || isFileField(event.target)) return;
    event.preventDefault();
    // A file manager that is told of a move may take the original away.
    event.dataTransfer.dropEffect = "copy";
  };
  // Not on the window: there the platform refuses what nobody has taken, and its listener is the older one.
  // A quick hand lets go before the first "dragover".
  for (const type of ["dragenter", "dragover"] as const) document.addEventListener(type, accept);
  document.addEventListener("drop", event => {
    const files = [...(event.dataTransfer?.files ?? [])];
    if (files.length === 0 || event.defaultPrevented || isFileField(event.target)) return;
    event.preventDefault();
    void importOneByOne(files);
  });

  async function importOneByOne(files: File[]): Promise<void> {
    for (const file of files) {
      if (!file.name.toLowerCase().endsWith(".ltworld")) continue;
      if (file.size > LARGEST_FILE) {
        toast("世界书超过 64 MiB 导入上限。", "error");
        continue;
      }
      try {
        await importWorld({ name: file.name, text: await readText(file) });
      } catch (error) {
        // A folder, or a file that has gone meanwhile.
        const isGone = error instanceof DOMException;
        toast(isGone ? "导入失败：作品包过大或无法读取。" : failureText(error), "error");
      }
    }
  }
}

const isFileField = (target: EventTarget | null): boolean =>
  target instanceof HTMLInputElement && target.type === "file";
