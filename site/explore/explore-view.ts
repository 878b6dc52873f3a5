import { useEffect, useEffectEvent, useState } from "react";
import { useKept } from "../controls/reader";
import { createPlace, usePlace } from "../controls/use-place";
import { listen } from "../requests/listen";
import { exploreGenres, exploreRankings, type Genre, isSignInRanking, type Ranking } from "./explore-choices";
import { recallOwn, rememberOwn } from "./own-memory";

/** What the explore page shows, and shows again to whoever comes back. */
export interface ExploreView {
  ranking: Ranking;
  /** As it was searched, not as it is typed. */
  query: string;
  genre: Genre;
  page: number;
}

const KEY = "ltxy-explore-view-v1";
const LONGEST_QUERY = 200;

/** With how far down the page was scrolled, in pixels. */
export function readExploreView(reader = ""): ExploreView & { scroll: number } {
  const { ranking, query, genre, page, scroll } = recallOwn(KEY, reader);
  return {
    ranking: exploreRankings.find(({ key }) => key === ranking)?.key ?? "recommended",
    query: typeof query === "string" ? query.slice(0, LONGEST_QUERY) : "",
    genre: exploreGenres.find(name => name === genre) ?? "",
    page: within(1, Math.floor(Number(page)) || 1, 10_000),
    scroll: within(0, Number(scroll) || 0, 100_000),
  };
}

const within = (least: number, value: number, most: number): number => Math.min(Math.max(least, value), most);

/** The view with which the page starts. Its address can open a list of the reader's own. */
export function initialExploreView(reader = ""): ExploreView & { scroll: number } {
  const kept = readExploreView(reader);
  const ranking = new URLSearchParams(location.search).get("ranking");
  if (!isSignInRanking(ranking)) return kept;
  return { ...kept, ranking, page: ranking === kept.ranking ? kept.page : 1 };
}

/** Before the page is left for the sign-in, which leads back to the top of the list. */
export const keepForSignIn = (view: ExploreView): void => rememberOwn(KEY, "", { ...view, page: 1, scroll: 0 });

interface Visit {
  reader?: string;
  /** Where the reader left the page. */
  scroll: number;
  /** Everything that stands on the page is there. */
  isComplete: boolean;
}

/** Keeps the view and the place on the page, and brings the reader back there. */
export function useExploreViewPersistence(view: ExploreView, { reader = "", scroll, isComplete }: Visit): void {
  const kept = useKept("explore place", createPlace);
  // How far down it was is kept longer than what had the focus.
  const [place] = useState(() => Object.assign(kept, { top: scroll }));
  usePlace(place, isComplete);
  const save = useEffectEvent(() => rememberOwn(KEY, reader, { ...view, scroll: place.top }));

  // biome-ignore lint/correctness/useExhaustiveDependencies: it is saved when it changes
  useEffect(() => save(), [view]);

  useEffect(() => {
    let frame = 0;
    const saveSoon = () => {
      frame ||= requestAnimationFrame(() => {
        frame = 0;
        save();
      });
    };
    const leave = listen({ scroll: saveSoon });
    return () => {
      leave();
      cancelAnimationFrame(frame);
    };
  }, []);
}
