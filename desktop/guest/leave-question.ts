import type { AppWindow, Platform } from "../platform/types";

const STAY = 0;

interface LeaveQuestion {
  /** Asks before windows with unsaved work are left. Gives whether they may be. */
  mayLeave(leaving: AppWindow[]): Promise<boolean>;
  /** Takes back a question about these windows: whoever asks for them again hasn't seen it, or has answered it. */
  stay(windows: AppWindow[]): void;
}

export function createLeaveQuestion({ ask }: Pick<Platform, "ask">): LeaveQuestion {
  let question: { unsaved: AppWindow[]; answer: Promise<boolean>; withdrawal: AbortController } | undefined;

  /** One question at a time, however often the user tries. What it isn't about is asked after it. */
  async function mayLeave(leaving: AppWindow[]): Promise<boolean> {
    const answers = await Promise.all(leaving.map(window => window.hasUnsavedWork()));
    const unsaved = leaving.filter((_, index) => answers[index]);
    if (unsaved.length === 0) return true;
    if (question && !unsaved.every(window => question?.unsaved.includes(window))) {
      await question.answer;
      return mayLeave(leaving);
    }
    if (question) return question.answer;
    const withdrawal = new AbortController();
    const answer = askToLeave(unsaved, withdrawal.signal).finally(() => {
      question = undefined;
    });
    question = { unsaved, answer, withdrawal };
    return answer;
  }

  async function askToLeave(unsaved: AppWindow[], signal: AbortSignal): Promise<boolean> {
    const [first] = unsaved;
    await first?.show();
    const answer = await ask({
      message: unsaved.length > 1 ? `${unsaved.length} 个作品窗口里有未保存的内容` : "这个窗口里有未保存的内容",
      detail: "离开不会保存它们。如有本机草稿，下次打开时可以恢复。",
      buttons: ["留下", "离开"],
      cancel: STAY,
      over: first,
      signal,
    });
    return answer !== STAY;
  }

  return {
    mayLeave,
    stay(windows) {
      if (question?.unsaved.some(window => windows.includes(window))) question.withdrawal.abort();
    },
  };
}
