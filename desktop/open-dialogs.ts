import type { Desktop, Platform } from "./platform/types";

/** Some of them take a second or two to appear, and are asked for again meanwhile. */
const APPEARING_MS = 3000;

/**
 * The system's dialogs stand beside the window that asked. Should it close meanwhile, what is chosen in them would come
 * to nothing, so the user is told first.
 */
export function watchDialogs(desktop: Desktop, platform: Pick<Platform, "ask">) {
  let open = 0;
  let last = { name: "", at: 0 };
  const counted =
    <Question, Answer>(ask: (question: Question) => Promise<Answer>, cancelled: Answer) =>
    async (question: Question): Promise<Answer> => {
      const name = JSON.stringify(question);
      if (open > 0 && name === last.name && performance.now() - last.at < APPEARING_MS) return cancelled;
      last = { name, at: performance.now() };
      open++;
      try {
        return await ask(question);
      } finally {
        open--;
      }
    };

  return {
    desktop: {
      ...desktop,
      askForPath: counted(desktop.askForPath, null),
      askForPaths: counted(desktop.askForPaths, []),
    },
    /** False when the user goes back to the dialog. */
    async mayClose(): Promise<boolean> {
      if (open === 0) return true;
      const answer = await platform.ask({
        message: "还有文件对话框没有关闭",
        detail: "请先在那里选好文件，或者取消。现在关闭窗口，所选的文件不会保存或打开。",
        buttons: ["返回", "仍然关闭"],
        cancel: 0,
      });
      return answer === 1;
    },
  };
}
