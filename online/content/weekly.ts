/** The picks of this week, by the ids of `worlds.ts`; up to six, of which the explore page shows three. */
export const weekly = {
  worlds: ["third-summer", "evening-bell", "mist-harbor", "cloud-ledger"],
  note: "这一周，从夏天走到一百零八声钟。",
};
