import { siteApi } from "../requests/site-api";
import { type AdminData, reloadQuietly, useAdmin, useCard } from "./admin-data";
import { Deed, Tag } from "./console-pieces";

/** Who readers say they are. */
export function RealNames() {
  const admin = useAdmin();
  const { items } = useCard("realNames");
  return (
    <section className="ad-card" id="realname">
      <header>
        <h2>实名认证审核（{items?.filter(one => !one.real_verified).length ?? 0} 待审）</h2>
      </header>
      <ul className="ad-rows">
        {items?.map(({ id, name, email, real_name, masked_id, real_verified }) => (
          <li key={id}>
            <span translate="no">
              <b>{name}</b>（{email}）· 实名：{real_name} · 证件：{masked_id}
            </span>
            {real_verified ? (
              <Tag tone="ok">已通过</Tag>
            ) : (
              <>
                <Deed act={() => reviewRealName(admin, id, "approve")}>通过</Deed>
                <Deed act={() => reviewRealName(admin, id, "reject")}>驳回</Deed>
              </>
            )}
          </li>
        ))}
      </ul>
      {items?.length === 0 && <p className="ad-line">暂无实名申请</p>}
    </section>
  );
}

async function reviewRealName(admin: AdminData, user_id: string, action: "approve" | "reject"): Promise<string> {
  await siteApi.post("/admin/realname", { user_id, action });
  await reloadQuietly(admin);
  return action === "approve" ? "实名已通过" : "实名已驳回";
}
