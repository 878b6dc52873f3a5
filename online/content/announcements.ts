/** What the site tells everybody, newest first. The first three titles stand on the explore page; an important one opens. */
export interface AnnouncementContent {
  title: string;
  /** Plain text; blank lines part its paragraphs. */
  content: string;
  isImportant?: boolean;
}

export const announcements: AnnouncementContent[] = [
  {
    title: "潮汐季开始了",
    content: "这个季节里，新写的海上世界会排在书架最前面。\n\n写好了就交来审阅，一般当天就有回音。",
    isImportant: true,
  },
  { title: "角色会记得更久", content: "与角色的长谈现在会自动整理成记忆，可以随时翻看和修改。" },
  { title: "每周精选改在周一更新", content: "每周一早上，编辑会换上新的六个世界。" },
];
