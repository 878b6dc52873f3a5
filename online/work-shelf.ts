import type { WorkContent, WorkKind } from "../contract/works";
import { type NovelContent, novels } from "./content/novels";
import { createWorkMedia } from "./work-media";
import { decideOnWork, handInWork, type StoredWork, type Works } from "./work-records";

/** The works that are there from the beginning. */
export function createWorks(startedAt: number): Works {
  const works: Works = {
    drafts: new Map(),
    revisions: new Map(),
    quotes: new Map(),
    jobs: [],
    media: createWorkMedia(),
  };
  const publish = (kind: WorkKind, content: WorkContent, work: Omit<NovelContent, "chapters">) => {
    const at = startedAt - Math.round(work.daysAgo * 86_400);
    const draft = newDraft(kind, content, work, at);
    works.drafts.set(draft.id, draft);
    const revision = handInWork({ works }, draft);
    decideOnWork({ works }, revision, true, "");
    Object.assign(revision, { created_at: at, published_at: at });
  };
  for (const { chapters, ...work } of novels)
    publish("novel", { chapters: chapters.map(([title, text]) => ({ title, text })) }, work);
  return works;
}

const newDraft = (
  kind: WorkKind,
  content: WorkContent,
  {
    id,
    author,
    title,
    summary,
    cover = "",
    language = "zh-Hans",
    allowDerivatives = false,
  }: Omit<NovelContent, "chapters">,
  at: number,
): StoredWork => ({
  id,
  owner_id: author,
  kind,
  title,
  summary,
  cover,
  language,
  allow_derivatives: allowDerivatives,
  content,
  version: 1,
  draft_version: 1,
  status: "draft",
  review_note: "",
  pending_revision_id: null,
  published_revision_id: null,
  created_at: at,
  updated_at: at,
});
