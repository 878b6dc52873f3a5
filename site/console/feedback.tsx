import type { KeptTicket } from "../../contract/administration";
import { TextButton } from "../controls/pieces";
import { change, usePart } from "../controls/store";
import { isOutdated, siteApi } from "../requests/site-api";
import { type AdminData, isNone, useAdmin, useCard, useCardState } from "./admin-data";
import { Decision, dateTime, Tag } from "./console-pieces";

const filters = [
  ["", "全部"],
  ["pending", "待处理"],
  ["resolved", "已回复"],
  ["closed", "已关闭"],
];

/** What readers write to those who look after the site. */
export function Feedback() {
  const chosen = useCardState("feedback", { status: "" });
  const { status } = usePart(chosen, state => state);
  const card = useCard("feedback", () => siteApi.list<KeptTicket>("/admin/feedback", { status: chosen.state.status }), {
    part: status,
  });
  // What is on its way may hold others still.
  const shown = card.value?.filter(ticket => !status || ticket.status === status);
  return (
    <section className="ad-card" id="feedback">
      <header>
        <h2>📝 投诉反馈（{shown?.filter(one => one.status === "pending").length ?? 0} 待处理）</h2>
        <div className="ad-tools">
          <select aria-label="状态" value={status} onChange={({ target }) => change(chosen, { status: target.value })}>
            {filters.map(([value, label]) => (
              <option key={value} value={value}>
                {label}
              </option>
            ))}
          </select>
        </div>
      </header>
      <ul className="ad-says">
        {shown?.map(ticket => (
          <Ticket key={ticket.id} ticket={ticket} />
        ))}
      </ul>
      {isNone(shown, card) && <p className="ad-line">暂无反馈</p>}
    </section>
  );
}

function Ticket({ ticket }: { ticket: KeptTicket }) {
  const admin = useAdmin();
  const { category, user_name, created_at, contact, status, content, reply } = ticket;
  return (
    <li>
      <div>
        <Tag>{category}</Tag>
        <b translate="no">{user_name || "匿名用户"}</b>
        <small>
          {dateTime(created_at)}
          {contact && <span translate="no"> · 联系方式：{contact}</span>}
        </small>
        {status === "pending" ? (
          <Tag tone="due">待处理</Tag>
        ) : (
          <Tag tone="ok">{status === "resolved" ? "已回复" : "已关闭"}</Tag>
        )}
      </div>
      <p translate="no">{content}</p>
      {reply && (
        <p className="ad-reply" translate="no">
          <small>回复：</small>
          {reply}
        </p>
      )}
      {status !== "closed" && (
        <span className="ui-actions">
          <TextButton onClick={() => replyFeedback(admin, ticket)}>
            {status === "resolved" ? "修改回复" : "回复"}
          </TextButton>
          <Decision act={() => closeFeedback(ticket)}>关闭</Decision>
        </span>
      )}
    </li>
  );
}

function replyFeedback(admin: AdminData, { id, reply: before }: KeptTicket): void {
  let seen: string | undefined = before;
  change(admin, {
    asked: {
      title: "回复内容（留空则仅改状态）：",
      name: `feedback ${id}`,
      async send(reply) {
        await siteApi.post("/admin/feedback", { id, reply, status: "resolved", seen }).catch((error: unknown) => {
          // Whoever sends it once more has been told that they replace something.
          if (isOutdated(error)) seen = undefined;
          throw error;
        });
        return "已回复";
      },
    },
  });
}

async function closeFeedback({ id }: KeptTicket): Promise<string> {
  await siteApi.post("/admin/feedback", { id, status: "closed" });
  return "已关闭";
}
