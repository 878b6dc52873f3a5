import { useEffect, useState } from "react";
import type { WorldSummary } from "../../contract/online";
import { type Loaded, useLoaded } from "../controls/use-loaded";
import { siteApi } from "../requests/site-api";
import type { Genre } from "./explore-choices";
import type { ExploreView } from "./explore-view";

export const PAGE_SIZE = 30;

export interface LibraryPage {
  apps: WorldSummary[];
  total: number;
  /** The one that was asked for, or the last one there is. */
  page: number;
}

/**
 * The page of worlds that a view shows. The old one stays until the new one is there. A list of somebody's own is closed
 * while nobody is signed in.
 */
export function useWorldLibrary(view: ExploreView, isClosed: boolean): Loaded<LibraryPage> {
  const [tags] = useState(createGenreTags);
  const { ranking, query, genre, page } = view;
  const library = useLoaded(() => loadExploreWorlds(view, tags), isClosed ? null : "worlds", {
    part: JSON.stringify([ranking, query, genre, page]),
    keptAs: "explore.worlds",
    unexplained: "作品暂未加载，请重新搜索或刷新页面",
  });
  // The first genre that is chosen needn't wait for them. Until they have come, it says why not.
  useEffect(() => void tags.read().catch(() => {}), [tags]);
  return library;
}

async function loadExploreWorlds(view: ExploreView, tags: GenreTags): Promise<LibraryPage> {
  const { ranking, query, genre, page } = view;
  const tag = genre && (await tags.read()).get(genre);
  // The site has no world of that kind.
  if (tag === undefined) return { apps: [], total: 0, page: 1 };
  const { apps, total } = await siteApi.get<{ apps: WorldSummary[]; total: number }>("/explore/search", {
    ranking,
    keywords: query,
    page,
    limit: PAGE_SIZE,
    tag_ids: tag,
  });
  const last = Math.max(1, Math.ceil(total / PAGE_SIZE));
  if (page > last) return loadExploreWorlds({ ...view, page: last }, tags);
  // A world that is found twice stands on the shelf once.
  const worlds = apps.filter(({ id }, place) => apps.findIndex(app => app.id === id) === place);
  return { apps: worlds, total, page };
}

interface GenreTags {
  /** By genre, the id by which the service finds its worlds. */
  read(): Promise<Map<Genre, string>>;
}

interface TagGroup {
  children?: { id: string; name: string }[];
}

/** They are asked for once, and again when they didn't come. */
function createGenreTags(): GenreTags {
  let asked: ReturnType<GenreTags["read"]> | undefined;
  async function ask(): ReturnType<GenreTags["read"]> {
    try {
      const items = await siteApi.list<TagGroup>("/explore/tag-groups");
      return new Map(items.flatMap(({ children = [] }) => children.map(({ id, name }) => [name as Genre, id])));
    } catch (error) {
      asked = undefined;
      throw error;
    }
  }
  return { read: () => (asked ??= ask()) };
}
