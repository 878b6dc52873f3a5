import { type ReactNode, useEffect, useEffectEvent, useState } from "react";
import { calendarDay, exactTime } from "../../kit/dates";
import { Button, TextButton } from "../controls/pieces";
import type { Store } from "../controls/store";
import { useAction } from "../controls/use-action";
import { useFinding } from "../controls/use-finding";
import type { Loaded } from "../controls/use-loaded";
import { type Listed, pagesOf, perform, showPart, useAdmin } from "./admin-data";

interface DeedParts {
  act(): Promise<unknown>;
  isShared?: boolean;
  children: ReactNode;
  /** The button's words while it works. */
  busy?: string;
  className?: string;
  disabled?: boolean;
}

/** A button of a card. It is closed while it works; what came of it stands on the status line. */
export function Deed({ act, isShared, children, busy, className = "text", disabled }: DeedParts) {
  const admin = useAdmin();
  const { run, isBusy } = useAction(() => perform(admin, act, isShared));
  return (
    <Button className={className} disabled={disabled || isBusy} aria-busy={isBusy} onClick={() => void run()}>
      {(isBusy && busy) || children}
    </Button>
  );
}

/** What a keeper decides stands on other cards, too, which are asked for again. */
export const Decision = (parts: DeedParts) => <Deed {...parts} isShared />;

interface PagerParts {
  /** Which page is asked for. */
  state: Store<{ page: number }>;
  card: Loaded<Omit<Listed<unknown>, "items">>;
  size: number;
  /** Stands behind the total. */
  unit: string;
}

/** Only where there is more than one page. */
export function Pager({ state, card, size, unit }: PagerParts) {
  const { total, page: shown } = card.value ?? { total: 0, page: 1 };
  const pages = pagesOf(total, size);
  if (pages < 2) return null;
  // Who presses on before a page has come goes on from that one.
  const page = card.isLoading ? state.state.page : shown;
  const turnTo = (page: number) => showPart(state, { page }, card);
  return (
    <div className="ui-pager ad-pager">
      <TextButton data-steps="" disabled={page <= 1} onClick={() => turnTo(page - 1)}>
        ‹ 上一页
      </TextButton>
      <span>
        第 {page} / {pages} 页 · 共 {total}
        {unit}
      </span>
      <TextButton data-steps="" disabled={page >= pages} onClick={() => turnTo(page + 1)}>
        下一页 ›
      </TextButton>
    </div>
  );
}

interface SearchParts {
  /** What has been searched for. */
  words: string;
  placeholder: string;
  search(words: string): void;
}

const PAUSE_MS = 300;

/** Searches when the typing pauses. */
export function SearchField({ words, placeholder, search }: SearchParts) {
  const [text, setText] = useState(words);
  const finding = useFinding(text, setText);
  const begin = useEffectEvent(search);
  const isDue = text !== words;
  useEffect(() => {
    if (!isDue) return;
    const timer = setTimeout(begin, PAUSE_MS, text);
    return () => clearTimeout(timer);
  }, [text, isDue]);
  return <input type="search" placeholder={placeholder} aria-label={placeholder} translate="no" {...finding} />;
}

type Tone = "ok" | "due" | "bad";

export const Tag = ({ tone = "", children }: { tone?: Tone | ""; children: ReactNode }) => (
  <span className={`ad-tag ${tone}`}>{children}</span>
);

/** Times come as unix seconds. */
export const dateTime = (seconds: number): string => exactTime(new Date(seconds * 1000));
export const dateOf = (seconds: number): string => calendarDay(seconds * 1000);
export const timeOfDay = (seconds: number): string => new Date(seconds * 1000).toLocaleTimeString("zh-Hans");

/** Enough to tell things apart that have no name. */
export const shortId = (id: string): string => id.slice(0, 8);
