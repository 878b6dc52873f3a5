/** What the site tells everybody, newest first. The first three titles stand on the explore page; an important one opens. */
export interface AnnouncementContent {
  title: string;
  /** Plain text; blank lines part its paragraphs. */
  content: string;
  isImportant?: boolean;
}

export const announcements: AnnouncementContent[] = [
  {
    title: "征文「潮水退后」开始收稿",
    content:
      "写一个从退潮开始的世界。收稿到下个月最后一天，入选的十个世界会摆在首页一个月。\n\n不限题材，不限长短，只请你留一盏灯给后来的人。",
    isImportant: true,
  },
  {
    title: "世界书可以分类了",
    content: "条目多了，可以在「世界书设置」里归到不同的分类，也可以按名称、触发词和正文查找。",
  },
  {
    title: "周日凌晨两点例行维护",
    content: "大约二十分钟。正在写的回复会写完，没发出去的话会留在输入框里。",
  },
  {
    title: "角色会记得更久",
    content: "在「记忆增强」里打开「记忆总结」，与角色的长谈就会自动整理成记忆，可以随时翻看，也可以改。",
  },
  {
    title: "每周精选改在周一更新",
    content: "每周一早上，编辑会换上新的六个世界。推荐一个你喜欢的，写在「帮助与反馈」里就好。",
  },
];
