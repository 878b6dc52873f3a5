/** The picks of this week, by the ids of `worlds.ts`; up to six, of which the explore page shows three. */
export const weekly = {
  worlds: ["sunset-ferry", "star-terrace", "count-the-trees", "misprints", "coral-surveyor", "umbrella-shop"],
  note: "这一周，从一班渡轮开始，到雨停结束。",
};
