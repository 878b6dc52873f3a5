import { ask } from "../controls/ask";
import { useEdits } from "../controls/use-edits";
import { siteApi } from "../requests/site-api";
import { Deed } from "./console-pieces";

/** What everybody is told when they come to the site. */
export function Announcements() {
  const { fields, edit, drop } = useEdits(empty, "edits of announcement");

  /** Nobody can take it back, so it isn't sent without a title. */
  async function publishAnnouncement(): Promise<string> {
    if (!fields.title.trim()) throw new Error("请填写公告标题。");
    await siteApi.post("/admin/announcements", { ...fields, is_important: true });
    drop(fields, empty);
    return "公告已发布";
  }

  return (
    <section className="ad-card" id="notice">
      <header>
        <h2>发布公告</h2>
      </header>
      <div className="ad-form">
        <label className="ui-field">
          标题
          <input value={fields.title} translate="no" onChange={({ target }) => edit({ title: target.value })} />
        </label>
        <label className="ui-field">
          内容
          <textarea
            rows={3}
            value={fields.content}
            translate="no"
            onChange={({ target }) => edit({ content: target.value })}
          />
        </label>
        <div className="ui-actions">
          <Deed className="small" act={publishAnnouncement}>
            发布
          </Deed>
          <Deed act={resetGiftLimits}>礼包限购全量刷新</Deed>
        </div>
      </div>
    </section>
  );
}

const empty = { title: "", content: "" };

async function resetGiftLimits(): Promise<string | undefined> {
  if (!(await ask("确认刷新所有用户的礼包限购（活动期重置 CD）？", "刷新"))) return undefined;
  await siteApi.post("/admin/gift-reset", {});
  return "礼包限购已全量刷新";
}
