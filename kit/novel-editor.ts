import type { NovelRequest } from "../contract/novel";

let script: Promise<unknown> | undefined;

/** Opens the novel editor. Its script and sheet, which lie in this folder, are fetched with the first novel. */
export async function openNovel(folder: string, request: NovelRequest, onClose?: () => void): Promise<void> {
  script ??= Promise.all([
    fetched(Object.assign(document.createElement("link"), { rel: "stylesheet", href: `${folder}/novel-editor.css` })),
    fetched(Object.assign(document.createElement("script"), { src: `${folder}/novel-editor.js` })),
  ]);
  try {
    await script;
  } catch {
    script = undefined;
    throw new Error("小说编辑器未能载入，请重新打开窗口后再试。");
  }
  LtxyNovel.open(request, onClose);
}

function fetched(element: HTMLElement): Promise<unknown> {
  return new Promise((resolve, reject) => {
    element.onload = resolve;
    element.onerror = reject;
    document.head.append(element);
  });
}
