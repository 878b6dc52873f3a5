import type { Desktop, Platform } from "./platform/types";

/** Some of them take a second or two to appear, and are asked for again meanwhile. */
const APPEARING_MS = 3000;

interface OpenDialog {
  question: string;
  askedAt: number;
  /** Takes it away. */
  end: AbortController;
  /** Whether it then opens anew, in front of all windows. */
  comesBack: boolean;
}

/**
 * The system's dialogs stand beside the window that asked, and a click there can hide them behind it. Who asks again gets a
 * new one. Should the window close meanwhile, what is chosen would come to nothing, so the user is told first.
 */
export function watchDialogs(desktop: Desktop, platform: Pick<Platform, "ask">) {
  const open = new Set<OpenDialog>();

  function watched<Question, Answer>(
    ask: (question: Question, signal: AbortSignal) => Promise<Answer>,
    cancelled: Answer,
  ) {
    return async function choose(input: Question): Promise<Answer> {
      const question = JSON.stringify(input);
      const earlier = [...open].find(dialog => dialog.question === question);
      if (earlier && performance.now() - earlier.askedAt < APPEARING_MS) return cancelled;
      // What is chosen belongs where it was asked for last.
      earlier?.end.abort();
      const dialog = { question, askedAt: performance.now(), end: new AbortController(), comesBack: false };
      open.add(dialog);
      try {
        return await ask(input, dialog.end.signal);
      } catch (problem) {
        if (!dialog.end.signal.aborted) throw problem;
      } finally {
        open.delete(dialog);
      }
      return dialog.comesBack ? choose(input) : cancelled;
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
      for (const dialog of open) {
        dialog.comesBack = true;
        dialog.end.abort();
      }
      return false;
    },
  };
}
