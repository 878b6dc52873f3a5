import type { RealNameCase } from "../../contract/administration";
import { siteApi } from "../requests/site-api";
import { useCard } from "./admin-data";
import { Decision, Tag } from "./console-pieces";

/** Who readers say they are. */
export function RealNames() {
  const { value: items } = useCard("real names", () => siteApi.list<RealNameCase>("/admin/realname"));
  return (
    <section className="ad-card" id="realname">
      <header>
        <h2>实名认证审核（{items?.filter(one => !one.real_verified).length ?? 0} 待审）</h2>
      </header>
      <ul className="ad-rows">
        {items?.map(item => (
          <li key={item.id}>
            <span translate="no">
              <b>{item.name}</b>（{item.email}）· 实名：{item.real_name} · 证件：{item.masked_id}
            </span>
            {item.real_verified ? (
              <Tag tone="ok">已通过</Tag>
            ) : (
              <>
                <Decision act={() => reviewRealName(item, "approve")}>通过</Decision>
                <Decision act={() => reviewRealName(item, "reject")}>驳回</Decision>
              </>
            )}
          </li>
        ))}
      </ul>
      {items?.length === 0 && <p className="ad-line">暂无实名申请</p>}
    </section>
  );
}

async function reviewRealName(item: RealNameCase, action: "approve" | "reject"): Promise<string> {
  const { id: user_id, real_name, masked_id } = item;
  await siteApi.post("/admin/realname", { user_id, action, real_name, masked_id });
  return action === "approve" ? "实名已通过" : "实名已驳回";
}
