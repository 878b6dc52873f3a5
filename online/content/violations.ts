/** Whose offences of the last days have been confirmed. `by` is an id of `people.ts`; ten within a week are the line. */
export const violations: { by: string; times: number; hoursAgo: number }[] = [
  { by: "baizhou", times: 14, hoursAgo: 2 },
  { by: "jiangyu", times: 12, hoursAgo: 7 },
  { by: "anhe", times: 11, hoursAgo: 5 },
  { by: "yanqiu", times: 10, hoursAgo: 30 },
  { by: "moyu", times: 16, hoursAgo: 26 },
  { by: "guoba", times: 1, hoursAgo: 20 },
  { by: "zhiliao", times: 3, hoursAgo: 44 },
];
