import { useState } from "react";
import { type InspectedWork, LONGEST_REASON, type ReviewEntry } from "../../contract/administration";
import { TextButton } from "../controls/pieces";
import { useKept } from "../controls/reader";
import { change, usePart } from "../controls/store";
import { siteApi } from "../requests/site-api";
import {
  type AdminData,
  askPage,
  isNone,
  type Listed,
  reloadQuietly,
  useAdmin,
  useCard,
  useCardState,
} from "./admin-data";
import { Decision, Deed, Pager, SearchField, Tag } from "./console-pieces";
import { WorkInspector } from "./work-inspector";

const PAGE_SIZE = 10;

/** The edition of a work that was looked into last, by the work's id. */
type Inspected = Map<string, string>;

/** Worlds that wait for a decision, and those that readers have. */
export function WorkReview() {
  const admin = useAdmin();
  const state = useCardState("queue", { words: "", page: 1 });
  const { words, page: wanted } = usePart(state, state => state);
  const card = useCard("queue", () => loadReviewQueue(state.state), { part: `${wanted} ${words}` });
  const { items, total } = card.value ?? { total: 0 };
  const inspected = useKept<Inspected>("console inspected", () => new Map());
  const [opened, setOpened] = useState<ReviewEntry>();
  return (
    <section className="ad-card" id="review">
      <header>
        <h2>🛂 作品审核（共 {total} 个）</h2>
        <div className="ad-tools">
          <SearchField
            words={words}
            placeholder="搜索作品名 / 简介 / 作者"
            search={words => {
              change(state, { words, page: 1 });
              void reloadQuietly(admin);
            }}
          />
        </div>
      </header>
      <ul className="ad-rows ad-queue">
        {items?.map(entry => (
          <li key={entry.id}>
            <div>
              <b translate="no" title={entry.name}>
                {entry.name}
              </b>
              <Tag tone={tones.get(entry.status)}>{entry.status}</Tag>
              <small translate="no" title={entry.summary}>
                作者：<bdi>{entry.author_name}</bdi> · <bdi>{entry.summary || "暂无简介"}</bdi>
              </small>
            </div>
            <TextButton onClick={() => setOpened(entry)}>👁 查看</TextButton>
            {entry.status === "pending" && (
              <>
                <Decision act={() => approveWork(inspected, entry)}>通过</Decision>
                <Deed act={async () => rejectWork(admin, inspected, entry, "驳回")}>驳回</Deed>
              </>
            )}
            {entry.status === "published" && (
              <Deed act={async () => rejectWork(admin, inspected, entry, "下架")}>下架</Deed>
            )}
          </li>
        ))}
      </ul>
      {isNone(items, card) && <p className="ad-line">暂无作品</p>}
      <Pager {...{ state, card }} size={PAGE_SIZE} unit=" 个作品" />
      {opened && (
        <WorkInspector
          entry={opened}
          inspect={() => inspectWork(inspected, opened)}
          onClose={() => setOpened(undefined)}
        />
      )}
    </section>
  );
}

const tones = new Map([
  ["pending", "due" as const],
  ["published", "ok" as const],
  ["rejected", "bad" as const],
]);

const loadReviewQueue = ({ words: keywords, page }: { words: string; page: number }): Promise<Listed<ReviewEntry>> =>
  askPage(page, PAGE_SIZE, async page => {
    const params = { keywords, page };
    const { apps = [], total = 0 } = await siteApi.get<{ apps?: ReviewEntry[]; total?: number }>(
      "/admin/review",
      params,
    );
    return { items: apps, total };
  });

async function inspectWork(inspected: Inspected, { id, review_revision_id }: ReviewEntry): Promise<InspectedWork> {
  const work = await siteApi.get<InspectedWork>("/admin/review/app", { id });
  inspected.set(id, review_revision_id);
  return work;
}

/** Whoever has looked into a work decides on the edition that they have seen, though the list may show the next one by now. */
function revisionOf(inspected: Inspected, { id, review_revision_id }: ReviewEntry): string {
  if (!review_revision_id) throw new Error("请刷新审核队列并查看待审核版本后再操作");
  if (inspected.has(id) && inspected.get(id) !== review_revision_id)
    throw new Error("作品已有新版本，请重新查看后再操作。");
  return review_revision_id;
}

async function approveWork(inspected: Inspected, work: ReviewEntry): Promise<string> {
  const revision_id = revisionOf(inspected, work);
  const decision = { app_id: work.id, revision_id, action: "approve", status: work.status };
  const { status } = await siteApi.post<{ status: string }>("/admin/review", decision);
  return status === "approved_scheduled" ? "已审核通过，将按预约时间发布" : "已通过并发布";
}

function rejectWork(admin: AdminData, inspected: Inspected, work: ReviewEntry, verb: "驳回" | "下架"): void {
  const revision_id = revisionOf(inspected, work);
  change(admin, {
    asked: {
      title: `请输入${verb}理由：`,
      name: `review ${work.id}`,
      most: LONGEST_REASON,
      async send(note) {
        await siteApi.post("/admin/review", {
          app_id: work.id,
          revision_id,
          action: "reject",
          note,
          status: work.status,
        });
        return `已${verb}《${work.name}》`;
      },
    },
  });
}
