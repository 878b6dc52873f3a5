import type { AppWindow, Platform } from "../platform/types";

const STAY = 0;

/** Asks before windows with unsaved work are left. Gives whether they may be. */
export function createLeaveQuestion({ ask }: Pick<Platform, "ask">): (leaving: AppWindow[]) => Promise<boolean> {
  let question: { unsaved: AppWindow[]; answer: Promise<boolean> } | undefined;

  /** One question at a time, however often the user tries. What it isn't about is asked after it. */
  return async function mayLeave(leaving) {
    const answers = await Promise.all(leaving.map(window => window.hasUnsavedWork()));
    const unsaved = leaving.filter((_, index) => answers[index]);
    if (unsaved.length === 0) return true;
    if (question && !unsaved.every(window => question?.unsaved.includes(window))) {
      await question.answer;
      return mayLeave(leaving);
    }
    question ??= {
      unsaved,
      answer: askToLeave(unsaved).finally(() => {
        question = undefined;
      }),
    };
    return question.answer;
  };

  async function askToLeave(unsaved: AppWindow[]): Promise<boolean> {
    const [first] = unsaved;
    await first?.show();
    const answer = await ask({
      message: unsaved.length > 1 ? `${unsaved.length} 个作品窗口里有未保存的内容` : "这个窗口里有未保存的内容",
      detail: "离开后，这些内容可能会丢失。",
      buttons: ["留下", "离开"],
      cancel: STAY,
      over: first,
    });
    return answer !== STAY;
  }
}
