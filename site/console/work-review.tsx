import type { ReviewEntry } from "../../contract/administration";
import { siteApi } from "../requests/site-api";
import {
  type AdminData,
  loadReviewQueue,
  pageSizes,
  put,
  reloadAdminData,
  reloadQuietly,
  useAdmin,
  useCard,
} from "./admin-data";
import { Deed, Pager, SearchField, Tag } from "./console-pieces";
import { openWorkInspector, WorkInspector } from "./work-inspector";

/** Worlds that wait for a decision, and those that readers have. */
export function WorkReview() {
  const admin = useAdmin();
  const { items, total, page, words } = useCard("queue");
  return (
    <section className="ad-card" id="review">
      <header>
        <h2>🛂 作品审核（共 {total} 个）</h2>
        <div className="ad-tools">
          <SearchField
            words={words}
            placeholder="搜索作品名 / 简介 / 作者"
            onWords={words => put(admin, "queue", { words })}
            search={() => reloadAdminData(admin, 1)}
          />
        </div>
      </header>
      <ul className="ad-rows ad-queue">
        {items?.map(work => (
          <li key={work.id}>
            <div>
              <b translate="no" title={work.name}>
                {work.name}
              </b>
              <Tag tone={tones.get(work.status)}>{work.status}</Tag>
              <small translate="no" title={work.summary}>
                作者：<bdi>{work.author_name}</bdi> · <bdi>{work.summary || "暂无简介"}</bdi>
              </small>
            </div>
            <Deed act={() => openWorkInspector(admin, work)}>👁 查看</Deed>
            {work.status === "pending" && (
              <>
                <Deed act={() => approveWork(admin, work)}>通过</Deed>
                <Deed act={async () => rejectWork(admin, work, "驳回")}>驳回</Deed>
              </>
            )}
            {work.status === "published" && <Deed act={async () => rejectWork(admin, work, "下架")}>下架</Deed>}
          </li>
        ))}
      </ul>
      {items?.length === 0 && <p className="ad-line">暂无作品</p>}
      <Pager
        page={page}
        total={total}
        size={pageSizes.queue}
        unit=" 个作品"
        load={page => loadReviewQueue(admin, page)}
      />
      <WorkInspector />
    </section>
  );
}

const tones = new Map([
  ["pending", "due" as const],
  ["published", "ok" as const],
  ["rejected", "bad" as const],
]);

/** Whoever has looked into a work decides on the edition that they have seen, though the list may show the next one by now. */
function revisionOf({ inspected }: AdminData, { id, review_revision_id }: ReviewEntry): string {
  if (!review_revision_id) throw new Error("请刷新审核队列并查看待审核版本后再操作");
  if (inspected.has(id) && inspected.get(id) !== review_revision_id)
    throw new Error("作品已有新版本，请重新查看后再操作。");
  return review_revision_id;
}

async function approveWork(admin: AdminData, work: ReviewEntry): Promise<string> {
  const revision_id = revisionOf(admin, work);
  const decision = { app_id: work.id, revision_id, action: "approve", status: work.status };
  const { status } = await siteApi.post<{ status: string }>("/admin/review", decision);
  await reloadQuietly(admin);
  return status === "approved_scheduled" ? "已审核通过，将按预约时间发布" : "已通过并发布";
}

const MOST_NOTE_LETTERS = 500;

function rejectWork(admin: AdminData, work: ReviewEntry, verb: "驳回" | "下架"): void {
  const revision_id = revisionOf(admin, work);
  put(admin, "question", {
    asked: {
      title: `请输入${verb}理由：`,
      name: `review ${work.id}`,
      async send(reason) {
        const note = [...reason].slice(0, MOST_NOTE_LETTERS).join("");
        await siteApi.post("/admin/review", {
          app_id: work.id,
          revision_id,
          action: "reject",
          note,
          status: work.status,
        });
        await reloadQuietly(admin);
        return `已${verb}《${work.name}》`;
      },
    },
  });
}
