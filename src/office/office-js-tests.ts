import type { ScriptReport } from "../../contract/office";
import { showFailure } from "../../kit/failures";
import { entry, numberField, option, selectField } from "../../kit/form-fields";
import { html } from "../../kit/markup";
import { button } from "../../kit/world-ui";
import type { OfficePage } from "./office-page";
import type { SideWork } from "./office-runs";
import { runInDialog, userText } from "./office-view";

export interface ScriptTests extends SideWork {
  /** Lets the user look over scripts and run their tests. The report goes to `record`. */
  selectJsTests(page: OfficePage, record: (title: string, output: string) => Promise<void>): Promise<void>;
}

export function createScriptTests(): ScriptTests {
  let pending: { run: Promise<unknown>; cancel(): Promise<unknown> } | undefined;

  return {
    isBusy: () => pending !== undefined,
    async stop() {
      await Promise.allSettled([pending?.cancel(), pending?.run]);
    },
    async selectJsTests({ ctx, store, popup, runs }, record) {
      if (pending) throw new Error("有一项测试正在执行");
      const { jsTests } = ctx.api;
      if (!jsTests) throw new Error("当前桌面版本缺少隔离测试接口");
      const { workspaceId } = store;
      const preview = await jsTests("preview", { workspaceId });
      if (!preview || runs.isStopping()) return;
      const { token, files, entries } = preview;

      const body = html`<div class="of-form">
        <p>逐项审阅本轮输入。支持 ES 模块、同步 test(name, fn)、常用 node:assert/strict 断言，以及已选文件之间的相对导入。运行器使用 QuickJS-WASM，与主机 Node 环境隔离。</p>
        <div class="of-fields">
          ${selectField("entry", "测试入口", html`${entries.map(name => option(name, name, false, "no"))}`)}
          ${numberField("seconds", "运行时限（秒）", 5, 1, 20)}
        </div>
        ${files.map(
          ({ name, text, hash }) => html`<details class="of-source">
            <summary><b translate="no">${name}</b><span class="l-muted">${text.length} 字符</span></summary>
            <p class="l-muted">SHA-256 · ${userText(hash)}</p>
            <pre translate="no">${text}</pre>
          </details>`,
        )}
      </div>`;
      const review = popup("审阅 JS 测试与依赖", body, "申请运行", async form => {
        if (pending || runs.isStopping()) throw new Error("目前无法开始新的测试");
        const name = entry(form, "entry");
        const cancel = () => jsTests("cancel", { workspaceId, token });
        const run = jsTests("run", { workspaceId, token, entry: name, seconds: Number(entry(form, "seconds")) });
        pending = { run, cancel };
        const waiting = popup(
          "隔离测试",
          html`<p>${userText(name)}</p><p>确认后在独立运行器中执行。关闭此窗口会取消测试。</p>
            <div class="ui-tide"></div>
            <div class="of-row">${button("stop", "取消本次测试", "", "small")}</div>`,
        );
        const stop = () => void cancel().catch(error => showFailure(ctx, error));
        runInDialog(ctx, waiting, { stop });
        waiting.addEventListener("close", () => pending && stop());
        try {
          const report = await run;
          pending = undefined;
          await record(`JS 测试 · ${name}`, reportText(report));
        } finally {
          pending = undefined;
          waiting.close();
        }
      });
      review.classList.add("of-wide");
    },
  };
}

const statuses = { completed: "已完成", failed: "失败", cancelled: "已取消", timeout: "超时" };
const results = { passed: "通过", skipped: "跳过", failed: "失败" };

const reportText = ({ command, status, ms, error, rows, logs, clipped }: ScriptReport): string =>
  [
    command,
    `${statuses[status]} · ${ms} ms`,
    error,
    ...rows.map(row => [`${results[row.status]}\u3000${row.name}`, row.error, row.stack].filter(Boolean).join("\n")),
    ...logs,
    clipped && "（已截断日志）",
  ]
    .filter(Boolean)
    .join("\n");
