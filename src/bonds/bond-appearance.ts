import type { Bond, FigureTask } from "../../contract/library";
import { FIGURE_GONE, MESHY_BASE_URL, usableMediaModel } from "../../contract/model-address";
import { holdFocus, keepEntries, whileResting } from "../../kit/dialogs";
import { failureText, showStatus } from "../../kit/failures";
import { html } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { dialog } from "../../kit/world-ui";
import { startOf } from "../../story/plain-text";
import { workOf } from "./bonds-page";

const lookOf = ({ appearance, character }: Bond): string => appearance || character.description || character.name;

/** Has a portrait painted, which the user may take as the contact's picture. */
export function portraitDialog(ctx: PageContext, bond: Bond, redraw: () => void): void {
  if (!usableMediaModel(ctx.db.settings, "image")) {
    ctx.openSettings("models");
    ctx.toast("先选择图片服务并填写图像模型名称。");
    return;
  }
  const work = workOf(bond);
  let drawing: AbortController | undefined;
  const box = dialog(
    "生成角色画像",
    html`<div class="bd-draw">
      <div>
        <label class="ui-field"><span>角色外观</span><textarea class="ui-sheet" name="look" maxlength="16000" translate="no">${lookOf(bond)}</textarea></label>
        <button type="button" class="wr-btn" data-draw>生成画像</button>
        <p class="l-muted" role="status"></p>
      </div>
      <img alt="角色画像预览" hidden>
    </div>`,
    async () => {
      const { portrait } = work;
      if (!portrait) throw new Error("请先生成并预览画像。");
      if (!ctx.db.bonds.includes(bond)) throw new Error("这个联系人已经移除。");
      // With what was written since, from which the next one is painted.
      await ctx.writes.change(bond, { avatar: portrait, appearance: look.value.trim() });
      work.portrait = undefined;
      redraw();
    },
    "设为角色头像",
  );
  box.classList.add("bd-wide");
  const find = <Kind extends HTMLElement>(selector: string) => box.querySelector(selector) as Kind;
  const [look, draw, status] = [
    find<HTMLTextAreaElement>("textarea"),
    find<HTMLButtonElement>("[data-draw]"),
    find("[role=status]"),
  ];
  const [picture, confirm] = [find<HTMLImageElement>("img"), find<HTMLButtonElement>("[type=submit]")];

  /** One that was paid for is there again after a dialog closed by mistake. */
  function showPortrait(): void {
    const { portrait } = work;
    confirm.disabled = !portrait;
    if (!portrait) return;
    picture.src = portrait;
    picture.hidden = false;
    showStatus(status, "可设为头像，或修改描述后再生成。");
  }

  async function paint(): Promise<void> {
    const text = look.value.trim();
    if (!text) {
      showStatus(status, "请输入人物外观。", true);
      return;
    }
    const { signal } = (drawing = new AbortController());
    confirm.disabled = true;
    showStatus(status, "正在生成画像…");
    try {
      const prompt = `为${bond.character.name}绘制适合作为头像的单人半身肖像。\n${text}`;
      const { dataUrl } = await ctx.api.generateMessageMedia({ kind: "image", prompt, signal });
      if (signal.aborted) return;
      work.portrait = dataUrl;
      showPortrait();
    } catch (error) {
      if (!signal.aborted) showStatus(status, failureText(error), true);
    } finally {
      confirm.disabled = !work.portrait;
    }
  }
  showPortrait();
  keepEntries(ctx, box, bond.id);
  draw.addEventListener("click", () => void whileResting(draw, paint));
  box.addEventListener("close", () => {
    if (!draw.disabled) return;
    drawing?.abort();
    ctx.toast("已停止生成画像。");
  });
}

/** The outside service's own name for its key, beside the keys of the models. */
const FIGURE_KEY = "bond-meshy";
const POLL_MS = 7000;

const stateLabels = new Map<string, string>([
  ["PENDING", "正在排队"],
  ["IN_PROGRESS", "生成中"],
  ["SUCCEEDED", "模型已完成"],
  ["FAILED", "生成失败"],
  ["CANCELED", "任务已取消"],
]);

const isRunning = (task?: FigureTask): boolean => task?.status === "PENDING" || task?.status === "IN_PROGRESS";

type Step = "create" | "status" | "download" | "key";

/** Settles when no figure is being ordered any more. Each is paid for, and only the answer tells where to find it. */
export const endOrders = ({ db }: Pick<PageContext, "db">): Promise<unknown> =>
  Promise.allSettled(db.bonds.map(bond => workOf(bond).order));

/** Orders a figure from an outside service, follows it while the dialog is open, and saves the file. */
export function meshDialog(ctx: PageContext, bond: Bond): void {
  const box = dialog(
    "制作 3D 形象",
    html`<div class="bd-figure">
      <p class="l-muted">用 Meshy 生成可导出为 GLB 的无纹理角色模型。提交会使用你的 Meshy 额度。</p>
      <label class="ui-field"><span>外形描述</span><textarea class="ui-sheet" name="prompt" maxlength="600" translate="no">${startOf(lookOf(bond), 600)}</textarea></label>
      <div class="bd-job"><div class="ui-tide" hidden></div><p role="status"></p></div>
      <div class="ui-actions">
        <button type="button" class="wr-btn" data-step="create"></button>
        <button type="button" class="wr-btn" data-step="status">查询进度</button>
        <button type="button" class="wr-btn" data-step="download">导出 GLB</button>
      </div>
      <p class="l-muted">下载的 GLB 可长期留存。个人备份会记录任务编号。</p>
      <div class="bd-key">
        <label class="ui-field"><span>Meshy API 密钥</span><input class="ui-secret" name="key" placeholder="已有密钥可留空" autocomplete="off" spellcheck="false"></label>
        <button type="button" class="wr-btn" data-step="key">保存密钥</button>
      </div>
    </div>`,
  );
  const find = <Kind extends HTMLElement>(selector: string) => box.querySelector(selector) as Kind;
  const [status, tide] = [find("[role=status]"), find(".ui-tide")];
  const [prompt, key] = [find<HTMLTextAreaElement>("[name=prompt]"), find<HTMLInputElement>("[name=key]")];
  const buttons = [...box.querySelectorAll<HTMLButtonElement>("[data-step]")];
  const work = workOf(bond);
  let isBusy = false;
  let poll: number | undefined;

  /** A message of its own stays until the next step. */
  function show(message = "", isFailure = false): void {
    const { meshTask: task } = bond;
    const isWaiting = isRunning(task);
    for (const button of buttons) {
      const { step } = button.dataset;
      if (step === "create") {
        button.textContent = task && !isWaiting ? "重新生成 3D 形象" : "生成 3D 形象";
        button.disabled = isBusy || !!work.order || (isWaiting && message !== FIGURE_GONE);
      } else if (step === "status") button.disabled = isBusy || !task;
      else if (step === "download") button.disabled = isBusy || task?.status !== "SUCCEEDED";
      else button.disabled = isBusy;
    }
    tide.hidden = !isWaiting;
    tide.style.setProperty("--done", `${task?.progress ?? 0}%`);
    const state = task && (stateLabels.get(task.status) ?? "正在读取任务");
    showStatus(status, message || (state ? `${state}${isWaiting ? ` · ${task.progress}%` : ""}` : ""), isFailure);
  }

  async function take(step: Step): Promise<string> {
    const text = key.value.trim();
    if (text) {
      await ctx.api.modelKey({ id: FIGURE_KEY, baseUrl: MESHY_BASE_URL, key: text });
      if (key.value.trim() === text) key.value = "";
    }
    if (step === "key") return "可以使用已保存的密钥生成模型。";
    const request = { action: step, prompt: prompt.value.trim(), task: bond.meshTask?.task };
    const answer = await ctx.api.bondMesh(request);
    if ("saved" in answer) return "GLB 模型已导出，可再次导出副本。";
    if ("canceled" in answer) return "已取消导出，模型仍可下载。";
    if (!ctx.db.bonds.includes(bond)) throw new Error("联系人已移除。");
    const { task, status, progress } = answer;
    // Another one was ordered while this was asked.
    if (step === "status" && bond.meshTask?.task !== task) return "";
    await ctx.writes.change(bond, { meshTask: { task, status, progress } });
    return "";
  }

  async function run(step: Step): Promise<void> {
    if (isBusy || (step === "create" && work.order)) return;
    clearTimeout(poll);
    const giveBack = holdFocus();
    isBusy = true;
    const answer = take(step);
    if (step === "create") work.order = answer;
    show();
    let message = "";
    let hasFailed = false;
    try {
      message = await answer;
    } catch (error) {
      hasFailed = true;
      message = failureText(error);
    }
    isBusy = false;
    if (step === "create") work.order = undefined;
    show(message, hasFailed);
    giveBack();
    if (box.open && !hasFailed && isRunning(bond.meshTask)) poll = window.setTimeout(() => void run("status"), POLL_MS);
  }

  /** A finished figure is lost with a new order, unless it has been saved. */
  function order(): void {
    if (bond.meshTask?.status !== "SUCCEEDED") return void run("create");
    dialog(
      "重新生成 3D 形象",
      html`<p>新任务会替换此卡上的模型任务。若要保留已有模型，请先导出 GLB。继续生成？</p>`,
      () => void run("create"),
      "继续生成",
    );
  }

  box.addEventListener("click", event => {
    const step = (event.target as Element).closest<HTMLElement>("[data-step]")?.dataset.step as Step | undefined;
    if (step === "create") order();
    else if (step === "key" && !key.value.trim()) show("请先填写新的密钥。", true);
    else if (step) void run(step);
  });
  box.addEventListener("close", () => clearTimeout(poll));
  keepEntries(ctx, box, bond.id);
  const follow = () => {
    show();
    if (isRunning(bond.meshTask)) void run("status");
  };
  follow();
  // The dialog that has begun it may have been closed.
  work.order?.then(follow, error => show(failureText(error), true));
}
