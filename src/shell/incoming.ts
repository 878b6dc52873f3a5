import type { TextFile } from "../../contract/bridge";

const LARGEST_FILE = 64 * 1024 * 1024;

/** World books dropped anywhere on the window come in one after another. */
export function acceptDroppedBooks(
  importWorld: (file: TextFile) => Promise<unknown>,
  toast: (message: string, kind: "error") => void,
): void {
  const hasFiles = (event: DragEvent) => !!event.dataTransfer?.types.includes("Files");
  // Not on the window: there the platform refuses what nobody has taken, and its listener is the older one.
  document.addEventListener("dragover", event => {
    if (hasFiles(event) && !isFileField(event.target)) event.preventDefault();
  });
  document.addEventListener("drop", event => {
    const files = [...(event.dataTransfer?.files ?? [])];
    if (files.length === 0 || event.defaultPrevented || isFileField(event.target)) return;
    event.preventDefault();
    void importOneByOne(files);
  });

  async function importOneByOne(files: File[]): Promise<void> {
    for (const file of files) {
      if (!file.name.toLowerCase().endsWith(".ltworld")) continue;
      if (file.size > LARGEST_FILE) toast("世界书超过 64 MiB 导入上限。", "error");
      else await importWorld({ name: file.name, text: await file.text() });
    }
  }
}

const isFileField = (target: EventTarget | null): boolean =>
  target instanceof HTMLInputElement && target.type === "file";
