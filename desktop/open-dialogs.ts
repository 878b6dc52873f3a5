import type { Desktop, Platform } from "./platform/types";

/**
 * The system's dialogs stand beside the window that asked, and a click there can hide them behind it. Who asks again gets a
 * new one. Should the window close meanwhile, what is chosen would come to nothing, so the user is told first.
 */
export function watchDialogs(desktop: Desktop, platform: Pick<Platform, "ask">) {
  /** By question. Each takes its dialog away. */
  const open = new Map<string, AbortController>();

  function watched<Question, Answer>(
    ask: (question: Question, signal: AbortSignal) => Promise<Answer>,
    cancelled: Answer,
  ) {
    return async function choose(input: Question): Promise<Answer> {
      const question = JSON.stringify(input);
      // What is chosen belongs where it was asked for last.
      open.get(question)?.abort();
      const dialog = new AbortController();
      open.set(question, dialog);
      const isLast = () => open.get(question) === dialog;
      try {
        return await ask(input, dialog.signal);
      } catch (problem) {
        if (!dialog.signal.aborted) throw problem;
        // Taken away without another in its place, it comes back in front of all windows.
        return isLast() ? choose(input) : cancelled;
      } finally {
        if (isLast()) open.delete(question);
      }
    };
  }

  return {
    desktop: {
      ...desktop,
      askForPath: watched(desktop.askForPath, null),
      askForPaths: watched(desktop.askForPaths, []),
    },
    /** False when the user goes back to the dialog. */
    async mayClose(): Promise<boolean> {
      if (open.size === 0) return true;
      const answer = await platform.ask({
        message: "还有文件对话框没有关闭",
        detail: "请先在那里选好文件，或者取消。现在关闭窗口，所选的文件不会保存或打开。",
        buttons: ["返回", "仍然关闭"],
        cancel: 0,
      });
      if (answer === 1) return true;
      for (const dialog of open.values()) dialog.abort();
      return false;
    },
  };
}
