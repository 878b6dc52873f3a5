import type { UsageRecord } from "../../contract/library";
import { html, type Markup } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { redraw } from "../../kit/world-redraw";
import { groups } from "./settings-models";

const SHOWN = 35;

export function showActivity(page: HTMLElement, { db }: PageContext): void {
  const { books, saves, bonds, settings } = db;
  const times = new Intl.DateTimeFormat(document.documentElement.lang, { dateStyle: "medium", timeStyle: "short" });
  const rows = settings.usage.slice(0, SHOWN).map(record => usageRow(record, times));
  redraw(
    page,
    html`
      <p class="l-muted" dir="auto">${books.length} 个世界版本 · ${saves.filter(save => !save.replicaDeleted).length} 份存档 · ${bonds.length} 位受邀人物</p>
      <section>
        <h3>最近的模型调用</h3>
        ${rows.length > 0 ? rows : html`<p class="s-note">第一次使用模型后，可在这里查看服务、耗时和用量。</p>`}
      </section>`,
  );
}

function usageRow(record: UsageRecord, times: Intl.DateTimeFormat): Markup {
  const label = groups.get(record.group);
  const { status } = record;
  return html`
    <div class="ui-line">
      <div>
        <b>${label ? html`<span>${label}</span>` : html`<span translate="no">${record.group}</span>`}
          ${status && html`<span class="of-status ${status}">${status === "failed" ? "调用失败" : "已停止"}</span>`}</b>
        <small class="s-call"><span translate="no">${record.model}</span><time> · ${times.format(new Date(record.time))}</time></small>
      </div>
      <span class="s-usage" dir="auto">${usageText(record)}</span>
    </div>`;
}

/** Such as "1.2 秒 · 120 入 / 40 出 · ≈ 0.00056 CNY". */
export function usageText({ ms, input, output, estimate, currency }: UsageRecord): string {
  const tokens = input == null ? "用量未返回" : `${input} 入 / ${output ?? "—"} 出`;
  const cost = Number.isFinite(estimate) ? ` · ≈ ${estimate?.toFixed(5)} ${currency ?? ""}` : "";
  return `${(ms / 1000).toFixed(1)} 秒 · ${tokens}${cost}`.trimEnd();
}
