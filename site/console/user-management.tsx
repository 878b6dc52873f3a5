import { useState } from "react";
import { type BanDays, banDays, type KeptUser } from "../../contract/administration";
import { ask } from "../controls/ask";
import { Dialog } from "../controls/dialog";
import { Failure } from "../controls/outcome";
import { Button, TextButton } from "../controls/pieces";
import { change, type Store, usePart } from "../controls/store";
import { useAction } from "../controls/use-action";
import { siteApi } from "../requests/site-api";
import { askPage, carryOut, isNone, type Listed, useAdmin, useCard, useCardState } from "./admin-data";
import { Decision, dateOf, Pager, SearchField, Tag } from "./console-pieces";

const PAGE_SIZE = 10;

interface Chosen {
  words: string;
  page: number;
  /** Points, as they are typed. */
  amount: string;
  /** Ids, on whatever page they stand. */
  chosen: string[];
}

/** Everybody with an account: points for many at once, and a ban for one. */
export function UserManagement() {
  const state = useCardState<Chosen>("users", { words: "", page: 1, amount: "1000", chosen: [] });
  const { words, page: wanted, amount, chosen } = usePart(state, state => state);
  const card = useCard("users", () => loadUsers(state.state), { part: `${wanted} ${words}` });
  const { items, total } = card.value ?? { total: 0 };
  const [banned, setBanned] = useState<KeptUser>();
  const ids = (items ?? []).map(({ id }) => id);
  const areAllChosen = ids.length > 0 && ids.every(id => chosen.includes(id));
  const choose = (chosen: string[]) => change(state, { chosen });

  return (
    <section className="ad-card" id="users">
      <header>
        <h2>👥 用户管理（共 {total} 人 · 可搜索 / 单选 / 多选 / 全选发积分）</h2>
        <div className="ad-tools">
          <SearchField
            words={words}
            placeholder="搜索用户名 / 邮箱"
            search={words => change(state, { words, page: 1 })}
          />
          <input
            type="number"
            value={amount}
            title="积分数量（负数表示扣除）"
            onChange={({ target }) => change(state, { amount: target.value })}
          />
          <Decision className="small" act={() => grantPoints(state)}>
            🎁 发放积分（{chosen.length}）
          </Decision>
        </div>
      </header>
      <table className="ad-table">
        <thead>
          <tr>
            <th>
              <input
                type="checkbox"
                title="全选当前列表"
                checked={areAllChosen}
                onChange={() => choose(areAllChosen ? [] : ids)}
              />
            </th>
            <th>用户</th>
            <th>邮箱</th>
            <th className="n">积分</th>
            <th className="n">等级</th>
            <th>身份</th>
            <th>注册时间</th>
            <th>操作</th>
          </tr>
        </thead>
        <tbody>
          {items?.map(user => {
            const isChosen = chosen.includes(user.id);
            return (
              <tr key={user.id} className={isChosen ? "picked" : undefined}>
                <td>
                  <input
                    type="checkbox"
                    aria-label={user.name}
                    checked={isChosen}
                    onChange={() => choose(isChosen ? chosen.filter(id => id !== user.id) : [...chosen, user.id])}
                  />
                </td>
                <td>
                  {user.avatar ? "🖼 " : "👤 "}
                  <b translate="no">{user.name}</b>
                </td>
                <td translate="no">{user.email}</td>
                <td className="n">
                  <b className={user.points < 0 ? "cost" : undefined}>{user.points}</b>
                </td>
                <td className="n">Lv.{user.level}</td>
                <td>{user.is_admin ? "管理员" : user.is_minor ? "青少年" : "用户"}</td>
                <td>{dateOf(user.created_at)}</td>
                <td>
                  {user.is_banned ? (
                    <Tag tone="bad">已封禁</Tag>
                  ) : (
                    <TextButton onClick={() => setBanned(user)}>🚫 封号</TextButton>
                  )}
                </td>
              </tr>
            );
          })}
          {isNone(items, card) && (
            <tr>
              <td colSpan={8}>没有匹配的用户</td>
            </tr>
          )}
        </tbody>
      </table>
      <Pager {...{ state, card }} size={PAGE_SIZE} unit=" 人" />
      {banned && <BanDialog user={banned} close={() => setBanned(undefined)} />}
    </section>
  );
}

const loadUsers = ({ words: keywords, page }: Chosen): Promise<Listed<KeptUser>> =>
  askPage(page, PAGE_SIZE, async page => {
    const params = { keywords, page, limit: PAGE_SIZE };
    const { items = [], total = 0 } = await siteApi.get<Partial<Listed<KeptUser>>>("/admin/users", params);
    return { items, total };
  });

async function grantPoints(state: Store<Chosen>): Promise<string | undefined> {
  const { amount, chosen } = state.state;
  const points = Number(amount);
  if (!Number.isInteger(points) || points === 0) throw new Error("请输入非 0 的整数积分");
  if (chosen.length === 0) throw new Error("请先勾选要发放的用户");
  const signed = points > 0 ? `+${points}` : String(points);
  if (!(await ask(`确认向 ${chosen.length} 名用户发放 ${signed} 积分？`, "发放"))) return undefined;
  const { granted } = await siteApi.post<{ granted: number }>("/admin/users/points", { user_ids: chosen, points });
  // Who was ticked meanwhile has got nothing yet.
  change(state, { chosen: state.state.chosen.filter(id => !chosen.includes(id)) });
  return `已向 ${granted} 名用户发放 ${signed} 积分`;
}

const banLabels: Record<BanDays, string> = {
  1: "封禁 · 1 天",
  3: "封禁 · 3 天",
  30: "封禁 · 1 个月",
  365: "封禁 · 1 年",
  3650: "封禁 · 10 年",
  0: "永久封禁",
};

function BanDialog({ user: { id, name }, close }: { user: KeptUser; close(): void }) {
  const admin = useAdmin();
  const banUser = useAction((days: BanDays) => carryOut(admin, () => ban(days), true));

  async function ban(days: BanDays): Promise<string> {
    const { label } = await siteApi.post<{ label: string }>("/admin/ban-user", { user_id: id, days });
    close();
    return `已对「${name}」${label}`;
  }

  return (
    <Dialog title={`🚫 封禁「${name}」`} className="l-small" closeLabel="✕" onClose={() => banUser.isBusy || close()}>
      <div className="dlg-body">
        <p>选择封禁时长（期间该账号无法登录与游玩，到期自动解封）：</p>
        <div className="ad-ban">
          {banDays.map(days => (
            <Button
              key={days}
              className={`danger${days === 0 ? " full" : ""}`}
              disabled={banUser.isBusy}
              onClick={() => void banUser.run(days)}
            >
              {banUser.isBusy ? "封禁中…" : banLabels[days]}
            </Button>
          ))}
        </div>
        {banUser.failure && <Failure text={banUser.failure} />}
        <p className="l-muted">永久封禁不可自动解封，需管理员手动解除。</p>
      </div>
    </Dialog>
  );
}
