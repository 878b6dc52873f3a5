/** What a report is about, by its `target_type`. Another type is shown as it is. */
export const reportTargetKinds = new Map([
  ["app", "作品"],
  ["forum", "帖子"],
  ["comment", "评论"],
]);
