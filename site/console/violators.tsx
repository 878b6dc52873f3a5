import type { Violator } from "../../contract/administration";
import { ask } from "../controls/ask";
import { siteApi } from "../requests/site-api";
import { useCard } from "./admin-data";
import { Decision, dateTime, shortId } from "./console-pieces";

/** Who has done wrong so often that they may be banned. */
export function Violators() {
  const { value: items } = useCard("violators", () => siteApi.list<Violator>("/admin/violations"));
  return (
    <section className="ad-card" id="violators">
      <header>
        <h2>🚫 违规用户（7 日内已确认违规 ≥10 次，可封号）</h2>
      </header>
      <ul className="ad-rows">
        {items?.map(user => (
          <li key={user.user_id}>
            <span>
              <b translate="no">{user.user_name}</b>（{shortId(user.user_id)}…）· 7 日内已确认违规{" "}
              <b className="cost">×{user.c}</b>　最近一次：{dateTime(user.last_at)}
            </span>
            <Decision act={() => banViolator(user)}>封号</Decision>
          </li>
        ))}
      </ul>
      {items?.length === 0 && <p className="ad-line">暂无达到封号线的违规用户</p>}
    </section>
  );
}

async function banViolator({ user_id, user_name, c }: Violator): Promise<string | undefined> {
  const question = `确认对「${user_name}」封号？该账号 7 日内已确认违规 ${c} 次。封号后其将无法登录与操作。`;
  if (!(await ask(question, "封号"))) return undefined;
  await siteApi.post("/admin/ban-user", { user_id });
  return `已封禁账号「${user_name}」`;
}
