import type { GitInformation, ProjectRun, ProjectSearch, ProjectTestReport } from "../../contract/office";
import { asDanger } from "../../kit/dialogs";
import { entry, textField } from "../../kit/form-fields";
import { type Acts, html, type Markup } from "../../kit/markup";
import { button } from "../../kit/world-ui";
import { chooseSpace, lookForFolder } from "./office-composer";
import { withSources } from "./office-context";
import type { ScriptTests } from "./office-js-tests";
import type { OfficePage } from "./office-page";
import { date, userText } from "./office-view";

const MOST_SHOWN = 40;

/** The project checks that a user can start from. */
const sample = {
  format: "lt-project-tests",
  version: 1,
  tests: [
    { name: "周报含项目标题", file: "周报.md", check: "contains", expected: "项目周报" },
    { name: "清除未处理事项", file: "周报.md", check: "excludes", expected: "TODO" },
  ],
};

const currentSpace = ({ store }: OfficePage) => store.spaces.find(({ id }) => id === store.workspaceId);

/** Whether the user must grant the current workspace's folder once more. */
const needsGrant = (page: OfficePage): boolean =>
  !!currentSpace(page)?.revoked || page.ui.lostSpaceId === page.store.workspaceId;

export function projectPage(page: OfficePage): Markup {
  const { workspaceId, projectRuns = [] } = page.store;
  const space = currentSpace(page);
  const runs = projectRuns.filter(run => run.workspaceId === workspaceId).slice(0, MOST_SHOWN);
  return html`
    <header class="of-head">
      <div><h2>项目工具</h2><p class="l-muted">${
        space
          ? html`<span class="of-path" translate="no">${space.path}</span>`
          : "打开项目目录后，可检索文件或运行项目测试。"
      }</p></div>
    </header>
    <div class="of-tools">
      <section><h3>检索项目</h3><p class="l-muted">查找文件名、代码和文档正文，定位到原始行。</p>
        <div class="ui-actions">${button("project-search", "输入检索词", "", "primary")}${button("git", "读取 Git 版本", "", "text")}</div>
      </section>
      <section><h3>运行项目测试</h3><p class="l-muted">选择已有 JS 同步测试与依赖进入隔离运行器，或执行 .lttests.json 声明式测试。</p>
        <div class="ui-actions">
          ${button("project-js", "选择 JS 测试（隔离子集）", "", "")}
          ${button("project-tests", "选择断言清单", "", "")}
          ${button("sample-tests", "保存示例清单", "", "text")}
        </div>
      </section>
    </div>
    ${runs.length > 0 && html`<section class="of-part"><h3>工具记录</h3>${runs.map(runFold)}</section>`}
    ${space && html`<p class="of-row">${button("revoke", needsGrant(page) ? "重新授权目录" : "撤销目录授权", workspaceId, "")}</p>`}`;
}

const runFold = ({ id, title, output, time }: ProjectRun): Markup =>
  html`<details class="of-source" data-key="${id}">
    <summary><b translate="no">${title}</b><span class="l-muted">${date(time)}</span></summary>
    <pre translate="no">${output}</pre>
    <p>${button("use-record", "作为任务材料", id, "small")}</p>
  </details>`;

export function projectActs(page: OfficePage, scriptTests: ScriptTests): Acts {
  const { store, popup, ask, change, ctx, show } = page;
  const record = (workspaceId: string) => async (title: string, output: string) => {
    const run: ProjectRun = { id: crypto.randomUUID(), workspaceId, title, output, time: Date.now() };
    await change(store, ({ projectRuns = [] }) => ({ projectRuns: [run, ...projectRuns] }));
    // Whoever asked for it wants to read it.
    ctx.root.querySelector(`.of-source[data-key="${run.id}"]`)?.setAttribute("open", "");
  };
  /** For tools that read the folder: without one the user is asked for it first. */
  const inFolder = (use: (workspaceId: string, keep: ReturnType<typeof record>) => unknown) => async () => {
    await lookForFolder(page);
    if ((!store.workspaceId || needsGrant(page)) && !(await chooseSpace(page, store.workspaceId))) return;
    await use(store.workspaceId, record(store.workspaceId));
  };

  return {
    git: inFolder(async (workspaceId, keep) => keep("项目版本", gitText(await ask("gitInfo", { workspaceId })))),
    "project-search": inFolder((workspaceId, keep) => {
      const field = textField("query", "文件名或正文", { required: true, max: 100 });
      popup("检索当前工作区", field, "开始检索", async form => {
        const query = entry(form, "query");
        await keep(`检索 · ${query}`, searchText(await ask("searchProject", { workspaceId, query })));
      });
    }),
    "project-tests": inFolder(async (workspaceId, keep) => {
      const report = await ask("projectTests", { workspaceId });
      if (report) await keep(`项目测试 · ${report.manifest}`, testsText(report));
    }),
    "project-js": inFolder((_workspaceId, keep) => scriptTests.selectJsTests(page, keep)),
    "sample-tests": () =>
      ask("exportDefinition", { workspaceId: store.workspaceId, title: "项目验收.lttests", definition: sample }),
    async "use-record"(id) {
      const run = store.projectRuns?.find(one => one.id === id);
      if (!run) return;
      const draft = page.draft();
      await ctx.writes.change(draft, before => withSources(before, [{ name: run.title, text: run.output, path: "" }]));
      show({ page: "work", taskId: "" });
    },
    async revoke(workspaceId) {
      const space = currentSpace(page);
      if (!space || needsGrant(page)) return void (await chooseSpace(page, workspaceId));
      const text = html`<p class="of-path">${userText(space.path)}</p>
        <p>保留任务、来源快照与草稿。再次读取或写入此目录时需要重新授权。</p>`;
      const confirm = popup("撤销工作区授权", text, "撤销授权", async () => {
        await ask("revokeWorkspace", { workspaceId });
        await change(store, ({ spaces }) => ({
          spaces: spaces.map(one => (one.id === workspaceId ? { ...one, revoked: true } : one)),
        }));
      });
      asDanger(confirm);
    },
  };
}

function gitText(git: GitInformation): string {
  if (git.type === "git") return `分支 ${git.branch}\n提交 ${git.commit || "尚未提交"}`;
  return git.note || "普通目录，没有 .git 元数据";
}

const searchText = ({ scanned, truncated, matches }: ProjectSearch): string =>
  [
    `已检索 ${scanned} 个文件${truncated ? "（达到扫描上限）" : ""}`,
    ...matches.map(({ path, line, text }) => `${path}${line ? `:${line}` : ""}\u3000${text}`),
  ].join("\n");

const testsText = ({ command, duration, rows }: ProjectTestReport): string =>
  [
    command,
    `耗时 ${duration} ms · ${rows.filter(({ ok }) => ok).length} / ${rows.length} 通过`,
    ...rows.map(
      ({ ok, name, check, file, line, detail }) =>
        `${ok ? "通过" : "失败"}\u3000${name} · ${check} · ${file}${line ? `:${line}` : ""} · ${detail}`,
    ),
  ].join("\n");
