import type { ModelUse } from "../../contract/administration";
import { Table } from "../controls/pieces";
import { usePart } from "../controls/store";
import { siteApi } from "../requests/site-api";
import { askPage, reloadAdminData, useAdmin, useCard, useCardState } from "./admin-data";
import { Deed, Pager, shortId, timeOfDay } from "./console-pieces";

const EVERY_MS = 5000;
const PAGE_SIZE = 20;

/** What the site's models were asked, brought up to date while somebody looks. */
export function UsageBoard() {
  const admin = useAdmin();
  const state = useCardState("usage", { page: 1 });
  const wanted = usePart(state, ({ page }) => page);
  const card = useCard("usage", () => loadUsagePage(state.state.page), { part: `${wanted}`, everyMs: EVERY_MS });
  if (!card.value) return null;
  const { today, all, hourly, byModel, byType, byApp, recent } = card.value;

  return (
    <section className="ad-card" id="usage">
      <header>
        <h2>⚡ 大模型 API 消耗看板 </h2>
        <small>每 5 秒实时更新</small>
        <div className="ad-tools">
          <Deed act={() => reloadAdminData(admin)}>刷新</Deed>
        </div>
      </header>
      <dl className="ad-figures">
        <Figure label="今日调用次数" value={today.c} />
        <Figure label="今日消耗积分" value={today.p} />
        <Figure label="今日 Tokens" value={today.pt + today.ct} />
        <Figure label="累计调用次数" value={all.c} />
        <Figure label="累计消耗积分" value={all.p} />
      </dl>
      <h3>近 24 小时消耗（每小时）</h3>
      <Hours hourly={hourly} />
      <div className="ad-pair">
        <div>
          <h3>按模型（近 24h · 文本/语音/生图全覆盖）</h3>
          <Table className="ad-table" heads={["模型", "类型", "次数", "消耗积分", "Tokens"]} numbers={3}>
            {byModel.map(({ model, provider, c, p, t }) => (
              <tr key={`${provider} ${model}`}>
                <td translate="no">{model || "-"}</td>
                <td>{kinds.get(provider) ?? "💬 文本"}</td>
                <td className="n">{c}</td>
                <td className="n">
                  <span className="cost">{p}</span>
                </td>
                <td className="n">{t}</td>
              </tr>
            ))}
          </Table>
          {byType.length > 0 && (
            <p className="ad-tags">
              {byType.map(({ k, c, p }) => (
                <span key={k}>
                  {k}：{c} 次 · {p} 积分
                </span>
              ))}
            </p>
          )}
        </div>
        <div>
          <h3>按作品（近 24h）</h3>
          <Table className="ad-table" heads={["作品", "次数", "消耗积分"]} numbers={2}>
            {byApp.map(({ app_id, name, c, p }) => (
              <tr key={app_id}>
                <td translate="no">{name || shortId(app_id)}</td>
                <td className="n">{c}</td>
                <td className="n">
                  <span className="cost">{p}</span>
                </td>
              </tr>
            ))}
          </Table>
        </div>
      </div>
      <h3>
        实时调用流水<small>（近 24 小时 · 单页 20 条）</small>
      </h3>
      <Table
        className="ad-table"
        heads={["时间", "用户", "作品", "模型", "输入", "输出", "积分"]}
        numbers={3}
        empty={recent.length === 0 && "近 24 小时暂无调用记录"}
      >
        {recent.map(call => (
          <tr key={call.id}>
            <td>{timeOfDay(call.created_at)}</td>
            <td translate="no">{call.user_name || "-"}</td>
            <td translate="no">{call.app_name || shortId(call.app_id) || "-"}</td>
            <td translate="no">{call.model}</td>
            <td className="n">{call.prompt_tokens}</td>
            <td className="n">{call.completion_tokens}</td>
            <td className="n">
              <span className="cost">{call.points_cost}</span>
            </td>
          </tr>
        ))}
      </Table>
      <Pager {...{ state, card }} size={PAGE_SIZE} unit=" 条" />
    </section>
  );
}

/** The calls of a day grow fewer by night. */
const loadUsagePage = (page: number) =>
  askPage(page, PAGE_SIZE, async page => {
    const record = await siteApi.get<ModelUse>("/admin/api-stats", { page });
    return { ...record, total: record.recentTotal ?? 0 };
  });

const kinds = new Map([
  ["tts", "🎙 语音"],
  ["image", "🖼 生图"],
]);

export const Figure = ({ label, value, isDue }: { label: string; value: number; isDue?: boolean }) => (
  <div className={isDue ? "due" : undefined}>
    <dt>{label}</dt>
    <dd>{value}</dd>
  </div>
);

const HIGHEST = 56;
const LOWEST = 3;

/** The tide of a day. */
function Hours({ hourly }: Pick<ModelUse, "hourly">) {
  const scale = Math.max(1, ...hourly.map(({ p }) => p));
  return (
    <div className="ad-hours">
      {Array.from({ length: 24 }, (_, hour) => {
        const entry = hourly.find(({ h }) => Number(h) === hour);
        const value = entry?.p ?? 0;
        const high = Math.max(LOWEST, Math.round((value / scale) * HIGHEST));
        const calls = entry ? `（${entry.c} 次）` : "";
        return (
          <i
            // biome-ignore lint/suspicious/noArrayIndexKey: an hour is its place
            key={hour}
            className={value === 0 ? "none" : undefined}
            style={{ blockSize: high }}
            title={`${hour}:00 → ${value} 积分${calls}`}
          />
        );
      })}
    </div>
  );
}
