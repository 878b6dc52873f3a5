import { useEffect, useRef, useState } from "react";
import { Link } from "react-router";
import type { WorldSummary } from "../../contract/online";
import { savesData } from "../requests/data-saver";
import { formatCount } from "./format-count";
import "./world-card.css";
import { WorldCover } from "./world-cover";
import { WorldIcon } from "./world-icon";
import { tagNames, worldStyleVars } from "./world-palette";

interface CardParts {
  app: Pick<WorldSummary, "id" | "name"> &
    Partial<Omit<WorldSummary, "tags">> & { tags?: (string | { name: string })[] };
  /** The world's place among chosen ones. */
  rank?: number;
}

/** A world among others: its cover with the title slip, and what it is about. It leads to the world's title page. */
export function WorldCard({ app, rank }: CardParts) {
  const { id, name, summary, tags = [], is_anonymous, author_name, creator, play_count } = app;
  const genre = tagNames(tags).slice(0, 2);
  const card = useRef<HTMLElement>(null);
  const isWatched = useWatched(card);
  return (
    <article ref={card} className="app-card l-world-card" style={worldStyleVars(app)}>
      <Link className="l-world-card-link" to={`/app/${encodeURIComponent(id)}`}>
        <div className="cover">
          <WorldCover app={app} isPlaying={isWatched} />
          <span className="l-invite">
            进入世界
            <WorldIcon name="arrow" />
          </span>
          {rank !== undefined && <span className="l-pick">精选</span>}
        </div>
        <div className="info">
          <p className="l-genre">{genre.join(" / ") || "互动故事"}</p>
          <h3 translate="no">{name}</h3>
          <p className="l-summary" translate="no">
            {summary || "由你写下下一幕。"}
          </p>
          <p className="l-meta">
            <span translate="no">{is_anonymous ? "匿名作者" : author_name || creator?.name || "创作者"}</span>
            <span>{formatCount(play_count)} 次探索</span>
          </p>
        </div>
      </Link>
    </article>
  );
}

const SEEN_SHARE = 0.15;

/** The reader's pointer or focus rests on the card, and films are welcome. */
function useWatched(card: React.RefObject<HTMLElement | null>): boolean {
  const [isWatched, setWatched] = useState(false);
  useEffect(() => {
    const element = card.current;
    if (!element?.querySelector("video") || !matchMedia("(hover: hover)").matches) return;
    const stillness = matchMedia("(prefers-reduced-motion: reduce)");
    const listening = new AbortController();
    const { signal } = listening;
    let isSeen = false;
    const look = () =>
      setWatched(
        isSeen && !document.hidden && !stillness.matches && !savesData() && element.matches(":hover, :focus-within"),
      );
    // What the pointer has just left is still under it while it is told.
    const lookSoon = () => requestAnimationFrame(look);
    for (const type of ["pointerenter", "pointerleave", "focusin", "focusout"])
      element.addEventListener(type, lookSoon, { signal, passive: true });
    document.addEventListener("visibilitychange", look, { signal });
    stillness.addEventListener("change", look, { signal });
    const observer = new IntersectionObserver(
      entries => {
        isSeen = !!entries.at(-1)?.isIntersecting;
        look();
      },
      { threshold: SEEN_SHARE },
    );
    observer.observe(element);
    return () => {
      listening.abort();
      observer.disconnect();
    };
  }, [card]);
  return isWatched;
}
