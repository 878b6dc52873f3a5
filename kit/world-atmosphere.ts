import type { Book } from "../contract/library";
import type { JacketStyle } from "../contract/play";
import { coverHues } from "./world-cover-hues";

/** What the looks of a book are derived from. The same book always looks the same. */
export type BookLooks = Partial<Pick<Book, "id" | "title" | "tags" | "cover">>;

export interface Palette {
  accent: string;
  ground: string;
}

export interface Jacket extends Palette {
  /** The picture `/assets/<art>.webp`. */
  art: string;
  /** Horizontal and vertical position of the picture, such as "37% 49%". */
  position: string;
}

interface Edition extends Palette {
  art: string;
  keywords: RegExp;
}

const EDITIONS: [Edition, ...Edition[]] = [
  {
    art: "dunes",
    accent: "#e5b19d",
    ground: "#382932",
    keywords: /星际|科幻|太空|赛博|机械|宇宙|末世|未来|space|sci-fi/i,
  },
  {
    art: "jacket-nocturne",
    accent: "#e3c796",
    ground: "#302d3d",
    keywords: /侦探|悬疑|推理|诡|恐怖|怪谈|谜|夜|幽|mystery|noir/i,
  },
  {
    art: "jacket-tide",
    accent: "#addbd3",
    ground: "#1e353b",
    keywords: /航海|海洋|海盗|航行|海岛|深海|风暴|ocean|sea(?!\w)/i,
  },
  {
    art: "jacket-orchard",
    accent: "#f3c3ab",
    ground: "#49302e",
    keywords: /校园|恋爱|日常|养成|陪伴|治愈|童话|幼儿|田园|romance/i,
  },
  {
    art: "jacket-city",
    accent: "#e7c79c",
    ground: "#3d342b",
    keywords: /都市|宫廷|历史|古堡|帝国|王朝|city|history/i,
  },
  {
    art: "jacket-river",
    accent: "#cbcf9f",
    ground: "#2d3933",
    keywords: /仙侠|武侠|修仙|玄幻|奇幻|江湖|山河|冒险|fantasy/i,
  },
];

/** The picture behind a book's cover: by its tags, else by its title, else by chance that never changes. */
export function worldJacket(book: BookLooks): Jacket {
  const hash = bookHash(book);
  const { art, accent, ground } =
    findEdition(book.tags?.join(" ")) ?? findEdition(book.title) ?? EDITIONS[hash % EDITIONS.length] ?? EDITIONS[0];
  return { art, accent, ground, position: `${33 + (hash % 35)}% ${34 + ((hash >>> 8) % 30)}%` };
}

/** The two colours of a book: those of its cover when it is one of ours, else those of its jacket. */
export function worldPalette(book: BookLooks): Palette {
  const hue = coverHues.get(coverName(book.cover));
  if (hue !== undefined) return { accent: `hsl(${hue} 48% 77%)`, ground: `hsl(${hue} 23% 19%)` };
  const { accent, ground } = worldJacket(book);
  return { accent, ground };
}

/** The palette as an inline style. */
export function worldStyle(book: BookLooks): string {
  const { accent, ground } = worldPalette(book);
  return `--world-accent:${accent};--world-ground:${ground}`;
}

/** The jacket for a page of a guest window. */
export function jacketStyle(book: BookLooks): JacketStyle {
  const { art, position } = worldJacket(book);
  const { accent, ground } = worldPalette(book);
  return {
    "--jacket-image": `url('/assets/${art}.webp')`,
    "--jacket-position": position,
    "--jacket-accent": accent,
    "--jacket-ground": ground,
  };
}

const findEdition = (text = "") => EDITIONS.find(edition => edition.keywords.test(text));

/** Base name of a picture that ships with the application; empty for any other cover, such as a long data address. */
function coverName(cover: unknown): string {
  if (typeof cover !== "string" || cover.length >= 130) return "";
  return /^(?:\.\/)?assets\/(?:site-media\/)?([\w-]+)\.webp$/.exec(cover)?.[1] ?? "";
}

/** 32-bit FNV-1a over whole code points instead of bytes. */
function bookHash(book: BookLooks): number {
  let hash = 0x811c9dc5;
  for (const sign of book.id || book.title || "") hash = Math.imul(hash ^ (sign.codePointAt(0) ?? 0), 0x01000193);
  return hash >>> 0;
}
