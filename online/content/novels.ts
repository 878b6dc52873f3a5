/**
 * The novels of the library, the newest anywhere in the list.
 *
 * - `id`: part of the address, a short text of letters, digits and "-" that never changes.
 * - `author`: the id of somebody in `people.ts`.
 * - `cover`: the address of a picture, such as "/assets/mist-harbor.webp". Without one a painted scene stands in.
 * - `chapters`: [title, text]; paragraphs are parted by a blank line.
 */
export interface NovelContent {
  id: string;
  author: string;
  title: string;
  summary: string;
  cover?: string;
  /** Chinese when absent. */
  language?: string;
  /** Others may adapt it. */
  allowDerivatives?: boolean;
  daysAgo: number;
  chapters: [title: string, text: string][];
}

export const novels: NovelContent[] = [
  {
    id: "keepers-holiday",
    author: "shenzhao",
    title: "守灯人的假期",
    summary: "三十年没离开过灯塔的人，放了七天假。镇上的人和他说着话，眼睛都先看一眼海。",
    cover: "/assets/mist-harbor.webp",
    allowDerivatives: true,
    daysAgo: 12,
    chapters: [
      [
        "准假条",
        `申请是十一月递上去的，批下来已经过了清明。

公文纸上盖着两个章，一个管人，一个管灯，中间空出一行，像是留给他自己签的。周守一把纸对着窗户照了照，有水印，是真的。

「七天。」送信的小陈替他念出来，「从初九到十五。周师傅，您打算去哪儿？」

他没有回答，先问：「谁来？」

「局里派人。」

「会不会上弦？」

小陈说这个纸上没写。他把邮包换到另一边肩膀，站在门口不走，等一杯水。水是昨天的雨水，滤过三遍，有一点铁味。三十年里喝过它的不超过二十个人，其中两个已经不在了。`,
      ],
    ],
  },
];
