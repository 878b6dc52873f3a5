/**
 * Who has said who they are. `by` is an id of `people.ts`. No such number exists: nobody is born in a region 99.
 */
export const realNames: { by: string; real_name: string; id_number: string; isVerified?: boolean }[] = [
  { by: "luyao", real_name: "陆遥", id_number: "990100199804120017" },
  { by: "qinhe", real_name: "秦小禾", id_number: "990200200109230028" },
  { by: "xuwanzhou", real_name: "许晚舟", id_number: "99030019910618003X", isVerified: true },
];
