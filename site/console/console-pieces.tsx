import { type ReactNode, useEffect, useEffectEvent, useState } from "react";
import { useAction } from "../controls/use-action";
import { attempt, pagesOf, perform, useAdmin } from "./admin-data";

interface DeedParts {
  act(): Promise<unknown>;
  children: ReactNode;
  /** The button's words while it works. */
  busy?: string;
  className?: string;
  disabled?: boolean;
}

/** A button of a card. It is closed while it works; what came of it stands on the status line. */
export function Deed({ act, children, busy, className = "text", disabled }: DeedParts) {
  const admin = useAdmin();
  const { run, isBusy } = useAction(() => perform(admin, act));
  return (
    <button
      type="button"
      className={`wr-btn ${className}`}
      disabled={disabled || isBusy}
      aria-busy={isBusy}
      onClick={() => void run()}
    >
      {(isBusy && busy) || children}
    </button>
  );
}

interface PagerParts {
  page: number;
  total: number;
  size: number;
  /** Stands behind the total. */
  unit: string;
  load(page: number): Promise<unknown>;
}

/** Only where there is more than one page. */
export function Pager({ page, total, size, unit, load }: PagerParts) {
  const admin = useAdmin();
  const pages = pagesOf(total, size);
  if (pages < 2) return null;
  const turn = (by: number) => void attempt(admin, () => load(Math.min(Math.max(page + by, 1), pages)));
  return (
    <div className="ui-pager ad-pager">
      <button type="button" className="wr-btn text" disabled={page <= 1} onClick={() => turn(-1)}>
        ‹ 上一页
      </button>
      <span>
        第 {page} / {pages} 页 · 共 {total}
        {unit}
      </span>
      <button type="button" className="wr-btn text" disabled={page >= pages} onClick={() => turn(1)}>
        下一页 ›
      </button>
    </div>
  );
}

interface SearchParts {
  words: string;
  placeholder: string;
  onWords(words: string): void;
  search(): Promise<unknown>;
  /** Also when the card has just been drawn. */
  begins?: boolean;
}

const PAUSE_MS = 300;

/** Searches when the typing pauses, and not in the middle of a word that is being composed. */
export function SearchField({ words, placeholder, onWords, search, begins = false }: SearchParts) {
  const admin = useAdmin();
  const [searched, setSearched] = useState(begins ? undefined : words);
  const [isComposing, setComposing] = useState(false);
  const begin = useEffectEvent(() => {
    setSearched(words);
    void attempt(admin, search);
  });
  const isDue = words !== searched && !isComposing;
  useEffect(() => {
    if (!isDue) return;
    const timer = setTimeout(begin, PAUSE_MS, words);
    return () => clearTimeout(timer);
  }, [words, isDue]);
  return (
    <input
      type="search"
      value={words}
      placeholder={placeholder}
      aria-label={placeholder}
      translate="no"
      onChange={({ target }) => onWords(target.value)}
      onCompositionStart={() => setComposing(true)}
      onCompositionEnd={() => setComposing(false)}
    />
  );
}

type Tone = "ok" | "due" | "bad";

export const Tag = ({ tone = "", children }: { tone?: Tone | ""; children: ReactNode }) => (
  <span className={`ad-tag ${tone}`}>{children}</span>
);

/** Times come as unix seconds. */
export const dateTime = (seconds: number): string => new Date(seconds * 1000).toLocaleString();
export const dateOf = (seconds: number): string => new Date(seconds * 1000).toLocaleDateString();
export const timeOfDay = (seconds: number): string => new Date(seconds * 1000).toLocaleTimeString();

/** Enough to tell things apart that have no name. */
export const shortId = (id: string): string => id.slice(0, 8);
