/** Where the user reads notices. */
export interface Notices {
  toast(message: unknown, kind?: "" | "error"): void;
}

/** Failures that the user has already been told of. */
const shown = new WeakSet<object>();

export function markShown(error: unknown): void {
  if (typeof error === "object" && error !== null) shown.add(error);
}

/** The engine's own errors come from values that nobody expected. Only developers can read them. */
const engineErrors = [TypeError, RangeError, ReferenceError, SyntaxError];

/** The sentence of a failure, without the prefix that a request channel puts before it. One without words gets some. */
export function failureText(error: unknown, otherwise = "操作失败，请重试。"): string {
  if (engineErrors.some(kind => error instanceof kind)) {
    console.error(error);
    return "资料中有一处无法识别，操作没有完成。";
  }
  const text = error instanceof Error ? error.message : String(error);
  return text.replace(/^Error invoking remote method '[^']*': (?:Error: )?/, "") || otherwise;
}

/** Says on a status line how something goes; a failure looks like one. */
export function showStatus(line: HTMLElement, text: string, isFailure = false): void {
  line.textContent = text;
  line.classList.toggle("ui-error", isFailure);
}

export function showFailure(ctx: Notices, error: unknown): void {
  if (typeof error === "object" && error !== null && shown.has(error)) return;
  ctx.toast(failureText(error), "error");
  markShown(error);
}
