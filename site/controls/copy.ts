/** Puts a text on the clipboard. It fails when nothing was copied, so say "已复制" only after it. */
export async function copy(text: string): Promise<void> {
  if (copyByCommand(text)) return;
  try {
    await navigator.clipboard.writeText(text);
  } catch (cause) {
    throw new Error("系统剪贴板暂时不可用，请重试。", { cause });
  }
}

/**
 * Puts a text on the clipboard that is still on its way. Safari takes it only where it was promised while the button was
 * being pressed.
 */
export async function copyComing(text: Promise<string>): Promise<void> {
  const content = () => text.then(text => new Blob([text], { type: "text/plain" }));
  try {
    await navigator.clipboard.write([new ClipboardItem({ "text/plain": content() })]);
  } catch {
    await copy(await text);
  }
}

/** For whoever has something else to offer where nothing could be copied, or goes by nothing but whether a task is done. */
export const succeeds = (task: Promise<unknown>): Promise<boolean> =>
  task.then(
    () => true,
    () => false,
  );

/** Guest windows have no permission for the clipboard; the copy command needs none. */
function copyByCommand(text: string): boolean {
  const focused = document.activeElement;
  const box = document.createElement("textarea");
  box.value = text;
  box.readOnly = true;
  box.style.cssText = "position:fixed;inset-inline-start:-9999px";
  // Behind an open dialog nothing can be selected.
  (focused?.closest("dialog") ?? document.body).append(box);
  box.select();
  const isCopied = document.execCommand("copy");
  box.remove();
  if (focused instanceof HTMLElement) focused.focus({ preventScroll: true });
  return isCopied;
}
