import { ask } from "../controls/ask";
import { siteApi } from "../requests/site-api";
import { type AdminData, put, useAdmin, useCard } from "./admin-data";
import { Deed } from "./console-pieces";

/** What everybody is told when they come to the site. */
export function Announcements() {
  const admin = useAdmin();
  const { title, content } = useCard("announcement");
  return (
    <section className="ad-card" id="notice">
      <header>
        <h2>发布公告</h2>
      </header>
      <div className="ad-form">
        <label className="ui-field">
          标题
          <input
            value={title}
            translate="no"
            onChange={({ target }) => put(admin, "announcement", { title: target.value })}
          />
        </label>
        <label className="ui-field">
          内容
          <textarea
            rows={3}
            value={content}
            translate="no"
            onChange={({ target }) => put(admin, "announcement", { content: target.value })}
          />
        </label>
        <div className="ui-actions">
          <Deed className="small" act={() => publishAnnouncement(admin)}>
            发布
          </Deed>
          <Deed act={resetGiftLimits}>礼包限购全量刷新</Deed>
        </div>
      </div>
    </section>
  );
}

/** Nobody can take it back, so it isn't sent without a title. */
async function publishAnnouncement(admin: AdminData): Promise<string> {
  const { title, content } = admin.state.announcement;
  if (!title.trim()) throw new Error("请填写公告标题。");
  await siteApi.post("/admin/announcements", { title, content, is_important: true });
  // What has been written since is another one.
  const since = admin.state.announcement;
  if (since.title === title && since.content === content) put(admin, "announcement", { title: "", content: "" });
  return "公告已发布";
}

async function resetGiftLimits(): Promise<string | undefined> {
  if (!(await ask("确认刷新所有用户的礼包限购（活动期重置 CD）？", "刷新"))) return undefined;
  await siteApi.post("/admin/gift-reset", {});
  return "礼包限购已全量刷新";
}
