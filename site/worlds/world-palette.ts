import type { CSSProperties } from "react";

/** What the looks of a world are derived from: a work, as the play page or the studio knows it. */
export interface WorldLooks {
  id?: string;
  name?: string;
  tags?: (string | { name: string })[];
  /** Address of a picture or a video, or empty. */
  cover?: string;
}

interface Palette {
  id: string;
  label: string;
  accent: string;
  sky: string;
  land: string;
}

type Entry = [palette: Palette, words: RegExp];

const worldPalettes: [Entry, ...Entry[]] = [
  [{ id: "astral", label: "星海", accent: "#8ec9db", sky: "#102e46", land: "#17465c" }, /科幻|星|宇宙|机甲|未来/],
  [{ id: "jade", label: "青岚", accent: "#a2c8ad", sky: "#142f2d", land: "#285047" }, /治愈|日常|校园|陪伴|田园/],
  [{ id: "ember", label: "山河", accent: "#dfbd8e", sky: "#32291f", land: "#54402b" }, /历史|武侠|三国|江湖/],
  [{ id: "rose", label: "绯梦", accent: "#d7a7b9", sky: "#322333", land: "#56384e" }, /爱情|恋爱|浪漫/],
  [{ id: "violet", label: "幻境", accent: "#b9addc", sky: "#27243c", land: "#403a62" }, /奇幻|魔法|学院|玄幻/],
  [{ id: "mist", label: "夜航", accent: "#a6bed2", sky: "#152636", land: "#2a4050" }, /悬疑|推理|怪谈/],
];

/** The palette that a world's name and tags call for, else one by chance that never changes. */
export function worldPaletteFor({ id, name = "", tags = [] }: WorldLooks): Palette & { seed: number } {
  const text = [name, ...tagNames(tags)].join(" ");
  let seed = 0;
  for (const character of id || name || "澜庭汐屿") seed = (Math.imul(seed, 31) + character.charCodeAt(0)) >>> 0;
  const [palette] =
    worldPalettes.find(([, words]) => words.test(text)) ??
    worldPalettes[seed % worldPalettes.length] ??
    worldPalettes[0];
  return { ...palette, seed };
}

/** The world's colours and cover, for the element around everything that belongs to it. */
export function worldStyleVars(world: WorldLooks): CSSProperties {
  const { accent, sky, land } = worldPaletteFor(world);
  const { cover = "" } = world;
  const isPicture = /^(?:https?:\/\/|\/(?!\/))/.test(cover) && !/\.(?:mp4|webm)(?:$|[?#])/i.test(cover);
  return {
    "--l-world-accent": accent,
    "--l-world-sky": sky,
    "--l-world-land": land,
    "--l-world-cover": isPicture ? `url(${JSON.stringify(cover)})` : "none",
    "--world-accent": accent,
    // For surfaces, drawn a little towards the night.
    "--world-ground": `color-mix(in oklab, ${sky} 66%, var(--ui-page))`,
  } as CSSProperties;
}

export const tagNames = (tags: (string | { name: string })[]): string[] =>
  tags.map(tag => (typeof tag === "string" ? tag : tag.name));
