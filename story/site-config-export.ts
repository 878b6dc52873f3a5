import type { Draft } from "../contract/library";
import { fieldsOf, textOf } from "../contract/loose-values";
import { picturesOf, storySettings } from "./site-config-draft";
import { publicSiteConfig } from "./site-config-schema";

/** A work as the web studio writes it. Members stand in the order in which its files have them. */
interface ConfigFile {
  name: string;
  summary: string;
  description: string;
  lang: string;
  audience: string;
  collection: string;
  mode: "advanced" | "chat";
  char_card: boolean;
  cover: string;
  tags: string[];
  config: Record<string, unknown>;
}

export function websiteConfig({ book, mode }: Pick<Draft, "book" | "mode">): ConfigFile {
  const config = publicSiteConfig(fieldsOf(book.siteConfig));
  for (const [key, value] of Object.entries(storySettings(book))) config[key] ??= value;
  Object.assign(config, picturesOf(book));
  const motionCover = book.assets?.find(asset => asset.id === book.motionCover);
  return {
    name: book.title,
    summary: book.summary ?? "",
    description: textOf(config.source_description),
    lang: book.language ?? "",
    audience: textOf(config.source_audience),
    collection: textOf(config.source_collection),
    mode: mode === "advanced" ? "advanced" : "chat",
    char_card: false,
    cover: motionCover?.data || book.cover || textOf(config.source_cover),
    tags: book.tags ?? [],
    config,
  };
}
