import type { BackupPreview, BackupScope, DataSpace, ReleaseOffer } from "../../contract/bridge";
import { keptBeside } from "../../contract/kept-beside";
import { tick } from "../../kit/form-fields";
import { type Acts, element, html } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { redraw } from "../../kit/world-redraw";
import type { SettingsFrame } from "./settings-frame";

const scopes: [key: keyof BackupScope, label: string][] = [
  ["bonds", "受邀人物、聊天与助手角色"],
  ["drafts", "创作草稿、小说书稿与创作素材库"],
  ["office", "办公任务、材料摘录与成果记录"],
];

/** What is ticked holds as long as the dialog is open, also while another tab is in front. */
const scopeIn = keptBeside((_dialog: Element): BackupScope => ({ bonds: true, drafts: true, office: true }));

export function showData(page: HTMLElement, ctx: PageContext): void {
  const { path, version } = ctx.info;
  const scope = scopeIn(page.closest("dialog") as Element);
  redraw(
    page,
    html`
      <div class="ui-line">
        <div><b>本机资料库</b><small translate="no">${path}</small></div>
        <div class="ui-actions"><button type="button" class="wr-btn text" data-act="folder">打开目录</button></div>
      </div>
      <p class="l-muted s-space" dir="auto"></p>
      <section>
        <h3>个人备份</h3>
        <p class="s-note">世界和游玩存档随备份保存。外部项目原文件保留在原目录，换机后重新连接模型。</p>
        <p class="s-note">游玩页面的个人 CSS、快捷指令和显示设置不在备份中。换机时请复制资料目录里的 reader-preferences 文件夹。</p>
        ${scopes.map(([key, label]) => tick({ "data-scope": key }, label, scope[key]))}
        <div class="ui-actions">
          <button type="button" class="wr-btn" data-act="backup">导出个人备份</button>
          <button type="button" class="wr-btn" data-act="restore">从备份恢复</button>
        </div>
      </section>
      <section>
        ${tick({ "data-setting": "autoBackup" }, "每天首次启动保存恢复点", ctx.db.settings.autoBackup)}
        <p class="s-note">保留最近 7 个每日恢复点，恢复备份前另存当前资料。</p>
        <div class="ui-actions"><button type="button" class="wr-btn" data-act="recovery">查看恢复点</button></div>
      </section>
      <section>
        <p class="l-muted" translate="no">澜庭汐屿 ${version} · ${system()}</p>
        <div class="ui-actions">
          <button type="button" class="wr-btn" data-act="update">检查离线更新</button>
          <button type="button" class="wr-btn" data-act="diagnostics">预览诊断报告</button>
          <button type="button" class="wr-btn" data-act="cache">清理可重建缓存</button>
        </div>
      </section>`,
  );
  page.onchange = ({ target }) => {
    const { checked, dataset } = target as HTMLInputElement;
    if (dataset.scope) scope[dataset.scope as keyof BackupScope] = checked;
  };
  const space = page.querySelector(".s-space") as HTMLElement;
  ctx.api.dataSpace().then(
    ({ library, recovery, cache }) => {
      space.textContent = `资料文件 ${mebibytes(library)} · 恢复点 ${mebibytes(recovery)} · 可重建缓存 ${mebibytes(cache)}`;
    },
    // The sizes are a help; without them the line stays empty.
    () => {},
  );
}

const mebibytes = (bytes: number): string => `${(bytes / 1_048_576).toFixed(1)} MiB`;

export function dataActs(frame: SettingsFrame): Acts {
  const { ctx } = frame;
  const { api, toast, modal } = ctx;
  /** Whoever has looked at the restore points may want one of them back. */
  let hasSeenPoints = false;

  const openFolder = async (which: string) => {
    const failure = await api.openFolder(which);
    if (failure) throw new Error(failure);
  };

  return {
    folder: () => openFolder("folder"),
    recovery() {
      hasSeenPoints = true;
      return openFolder("recovery");
    },
    async cache() {
      await api.clearCache();
      frame.redraw();
      toast("可重建缓存已清理");
    },
    async diagnostics() {
      const text = JSON.stringify(diagnosis(ctx, await api.dataSpace()), null, 2);
      modal({
        title: "诊断报告预览",
        body: html`<pre class="s-report" dir="ltr">${text}</pre>`,
        confirmLabel: "导出报告",
        onConfirm: async () => !!(await api.saveText({ name: "澜庭汐屿-诊断.json", text, extensions: ["json"] })),
      });
    },
    update: (_id, button) =>
      whileBusy(button, async () => {
        const offer = await api.checkUpdate();
        if (offer) showOffer(ctx, offer);
      }),
    backup: (_id, button) =>
      whileBusy(button, async () => {
        const scope = { ...scopeIn(button.closest("dialog") as Element) };
        await ctx.save();
        if (await api.exportBackup(scope)) toast("个人备份已保存");
      }),
    restore: (_id, button) =>
      whileBusy(button, async () => {
        const preview = await api.previewBackup(hasSeenPoints);
        if (preview) offerRestore(ctx, preview);
      }),
  };
}

/** While a long task runs, the tide comes in below its button, which brings back a file dialog that is hidden. */
async function whileBusy(button: HTMLElement, task: () => Promise<unknown>): Promise<void> {
  const tide = element(html`<div class="ui-tide" role="progressbar"></div>`);
  button.parentElement?.after(tide);
  try {
    await task();
  } finally {
    tide.remove();
  }
}

function system(): string {
  const { platform } = navigator;
  if (platform.startsWith("Win")) return "Windows";
  return platform.startsWith("Mac") ? "macOS" : "Linux";
}

/** Counts and measures only: no name, address, key or text of the library. */
function diagnosis({ db, info }: PageContext, bytes: DataSpace): unknown {
  const { books, saves, bonds, drafts, settings } = db;
  return {
    app: "澜庭汐屿",
    version: info.version,
    platform: system(),
    language: settings.uiLanguage,
    totals: {
      books: books.length,
      saves: saves.length,
      companions: bonds.length,
      drafts: drafts.length,
      connections: settings.connections.length,
    },
    bytes,
    lastRequests: settings.usage
      .slice(0, 10)
      .map(({ time, status = "ok", ms, input, output }) => ({ time, status, ms, input, output })),
  };
}

function showOffer({ api, info, modal }: PageContext, { version, available, notes }: ReleaseOffer): void {
  modal({
    title: available ? `发现新版 ${version}` : "当前已是此版本或更新",
    body: html`
      ${notes && html`<p class="s-release" translate="no">${notes}</p>`}
      <p class="l-muted">当前 ${info.version} · 文件版本 ${version}</p>`,
    confirmLabel: available ? "备份并查看安装包" : "",
    onConfirm: dialog => whileBusy(confirmButton(dialog), () => api.revealUpdate()),
  });
}

function offerRestore(ctx: PageContext, { token, name, books, saves, bonds, drafts }: BackupPreview): void {
  ctx.modal({
    title: "恢复个人备份",
    body: html`
      <p translate="no"><b>${name}</b></p>
      <p>${books} 个世界版本，${saves} 份存档，${bonds} 位人物，${drafts} 份草稿。</p>
      <p class="l-muted">本机现有资料会先保存为恢复点。恢复后可按需重新启用定时任务与角色来信。</p>`,
    confirmLabel: "备份当前资料并恢复",
    onConfirm: dialog => whileBusy(confirmButton(dialog), () => keepOpen(dialog, () => ctx.restore(token))),
  });
}

const confirmButton = (dialog: HTMLElement) => dialog.querySelector("[data-confirm]") as HTMLElement;

/** What the user does meanwhile would be lost, so the dialog stays before the library until the end. */
async function keepOpen(dialog: HTMLDialogElement, task: () => Promise<void>): Promise<void> {
  const keep = (event: Event) => event.preventDefault();
  const setClosable = (isClosable: boolean) => {
    for (const button of dialog.querySelectorAll<HTMLButtonElement>("[data-close]")) button.disabled = !isClosable;
  };
  dialog.addEventListener("cancel", keep);
  setClosable(false);
  try {
    await task();
  } finally {
    dialog.removeEventListener("cancel", keep);
    setClosable(true);
  }
}
