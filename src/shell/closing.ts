import type { DesktopBridge } from "../../contract/bridge";
import { asDanger, modal, returnFocus, showInDialog } from "../../kit/dialogs";
import { element, html } from "../../kit/markup";
import type { Writes } from "../../kit/page-context";
import type { ModelCalls } from "../../service/model-calls";
import type { Area } from "./area";
import type { SaveQueue } from "./save-queue";

interface ClosingParts {
  desktop: Pick<DesktopBridge, "finishClose" | "restoreBackup">;
  models: ModelCalls;
  areas: Pick<Area, "isBusy">[];
  startAreas(): void;
  stopAreas(): Promise<unknown>;
  queue: SaveQueue;
  writes: Pick<Writes, "turn">;
  reload(): void;
}

export interface Closing {
  /** Answers the host's question whether the window may close. */
  ask(): Promise<void>;
  restore(token: string): Promise<void>;
}

export function createClosing(parts: ClosingParts): Closing {
  const { desktop, models, areas, startAreas, stopAreas, queue, writes, reload } = parts;
  let failedBefore = false;

  const isBusy = () => models.isBusy() || areas.some(area => area.isBusy?.());
  const resume = () => {
    models.resume();
    startAreas();
  };

  /** Afterwards nothing runs any more and the library is on disk. */
  async function stopAndSave(): Promise<void> {
    // The words that were typed last stand only in their field until that is left.
    returnFocus();
    try {
      await Promise.all([models.stop(), stopAreas()]);
      await writes.turn(() => queue.save());
    } catch (error) {
      resume();
      throw error;
    }
  }

  async function closeIdle(): Promise<void> {
    try {
      await stopAndSave();
    } catch {
      // The save queue has told the user why; a window that can never be closed helps nobody.
      if (failedBefore) return offerExitWithoutSaving();
      failedBefore = true;
      return desktop.finishClose("return");
    }
    await desktop.finishClose("exit");
  }

  function offerExitWithoutSaving(): void {
    let answer: "exit" | "return" = "return";
    const dialog = modal({
      title: "资料库仍未能保存",
      body: html`<p>上次成功保存之后的改动只在内存里，退出后会丢失。可以先释放磁盘空间，再关闭窗口。</p>`,
      cancelLabel: "留在窗口",
      confirmLabel: "不保存并退出",
      onConfirm: () => {
        answer = "exit";
      },
    });
    asDanger(dialog);
    dialog.addEventListener("close", () => void desktop.finishClose(answer));
  }

  function askWhileBusy(): void {
    let hasChosen = false;
    const background = element<HTMLButtonElement>(html`<button type="button" class="wr-btn">最小化并继续</button>`);
    const body = element(html`<div><p>可以最小化窗口，让任务继续执行。停止并退出会保存当前进度。</p></div>`);
    body.append(background);
    const setDisabled = (dialog: HTMLDialogElement, disabled: boolean) => {
      for (const button of dialog.querySelectorAll("button")) button.disabled = disabled;
    };
    const dialog = modal({
      title: "任务仍在运行",
      body,
      confirmLabel: "停止并退出",
      onConfirm: async open => {
        hasChosen = true;
        setDisabled(open, true);
        try {
          await stopAndSave();
        } catch (error) {
          hasChosen = false;
          setDisabled(open, false);
          showInDialog(open, error);
          return false;
        }
        return desktop.finishClose("exit");
      },
    });
    background.addEventListener("click", () => {
      hasChosen = true;
      dialog.close();
      void desktop.finishClose("background");
    });
    dialog.addEventListener("cancel", event => {
      if (hasChosen) event.preventDefault();
    });
    dialog.addEventListener("close", () => {
      if (!hasChosen) void desktop.finishClose("return");
    });
  }

  return {
    async ask() {
      if (queue.isLocked() || keepsUnsavedDialog()) await desktop.finishClose("return");
      else if (isBusy()) askWhileBusy();
      else await closeIdle();
    },
    async restore(token) {
      if (isBusy()) throw new Error("请先结束正在运行的任务，再恢复资料库。");
      await stopAndSave();
      await queue.lock();
      try {
        await desktop.restoreBackup(token);
      } catch (error) {
        queue.unlock();
        resume();
        throw error;
      }
      reload();
    },
  };
}

/** What stands only in a dialog would be lost with the window, so the dialog asks first, as it does for Escape. */
function keepsUnsavedDialog(): boolean {
  const dialog = document.querySelector<HTMLDialogElement>("dialog[open][data-unsaved]");
  dialog?.dispatchEvent(new Event("cancel", { cancelable: true }));
  return !!dialog?.open;
}
