import type { CreativeWork } from "../../contract/works";

/** A novel as its author has it open. */
export const smallNovel = (fields: Partial<CreativeWork> & Pick<CreativeWork, "content">): CreativeWork => ({
  id: "n1",
  kind: "novel",
  title: "退潮以后",
  summary: "",
  cover: "",
  language: "zh-Hans",
  allow_derivatives: false,
  version: 3,
  draft_version: 3,
  status: "draft",
  review_note: "",
  pending_revision_id: null,
  published_revision_id: null,
  created_at: 1,
  updated_at: 1,
  ...fields,
});
