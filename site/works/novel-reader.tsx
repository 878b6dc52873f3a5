import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { useLocation, useNavigate } from "react-router";
import type { Chapter } from "../../contract/works";
import { Button } from "../controls/pieces";
import { useLanguage } from "../languages/use-language";
import { listen } from "../requests/listen";
import type { ShownWork } from "./creative-work";
import { readingChapterIndex, readSoFar, saveReadingPosition } from "./reading-position";
import { showWithin } from "./show-within";

interface Props {
  work: ShownWork;
  reading?: boolean;
  /** The chapter that is shown first where nobody has read yet. */
  begin?: number;
}

/** A novel, one chapter at a time. */
export function NovelReader({ work, reading = false, begin = 0 }: Props) {
  const { t } = useLanguage();
  const { chapters = [] } = work.content;
  const { index, turnTo, heading } = useChapter(work, reading, begin);
  const list = useRef<HTMLElement>(null);
  const article = useRef<HTMLElement>(null);
  usePlaceWithin(article, work, index, reading && index in chapters);
  useLayoutEffect(() => showWithin(list.current, list.current?.children[index]), [index]);
  useArrowKeys(article, reading, step => index + step in chapters && turnTo(index + step));
  const chapter = chapters[index];
  if (!chapter) return <p className="lip-content empty">{t("ip.label.empty")}</p>;

  const nameOf = ({ title }: Chapter, place: number) => title || `${t("ip.reader.chapter")} ${place + 1}`;
  return (
    <div className="lip-content">
      <nav className="lip-chapters" aria-label={t("ip.reader.chapter")} ref={list}>
        {chapters.map((one, place) => (
          <button
            // biome-ignore lint/suspicious/noArrayIndexKey: a chapter is its place
            key={place}
            type="button"
            aria-current={place === index || undefined}
            onClick={() => turnTo(place)}
          >
            {nameOf(one, place)}
          </button>
        ))}
      </nav>
      <article className="lip-chapter" lang={work.language} dir="auto" ref={article}>
        <h2 tabIndex={-1} ref={heading}>
          {nameOf(chapter, index)}
        </h2>
        <ChapterText text={chapter.text} />
      </article>
      <div className="ui-pager lip-pager">
        <Button data-steps="" disabled={index === 0} onClick={() => turnTo(index - 1)}>
          {t("ip.reader.previous")}
        </Button>
        <span dir="ltr">
          {index + 1} / {chapters.length}
        </span>
        <Button
          // Elsewhere something else is the next step.
          className={reading ? "primary" : ""}
          data-steps=""
          disabled={index === chapters.length - 1}
          onClick={() => turnTo(index + 1)}
        >
          {t("ip.reader.next")}
        </Button>
      </div>
    </div>
  );
}

export const ChapterText = ({ text }: { text: string }) => (
  <div className="wr-prose">
    {paragraphsOf(text).map((paragraph, place) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: a paragraph is its place
      <p key={place}>{paragraph}</p>
    ))}
  </div>
);

/** Parted by blank lines. The page indents by itself, so blanks before a line would push it in twice. */
const paragraphsOf = (text: string): string[] =>
  text
    .split(/\n\s*\n/)
    .map(paragraph => paragraph.replace(/^[^\S\n]+/gm, "").trim())
    .filter(Boolean);

/**
 * The chapter that is shown. While somebody reads the work on its own page, the address names it, and the browser keeps
 * it for the next time.
 */
function useChapter(work: ShownWork, reading: boolean, beginsAt: number) {
  const location = useLocation();
  const navigate = useNavigate();
  const search = reading ? location.search : "";
  const begin = () => ({ work: work.id, revision: work.revision_id, search, index: firstChapter() });
  const firstChapter = () => (reading ? readingChapterIndex(work, search) : beginsAt);
  const [shown, show] = useState(begin);
  if (shown.work !== work.id || shown.revision !== work.revision_id || shown.search !== search) show(begin());

  const count = work.content.chapters?.length ?? 0;
  const index = Math.min(shown.index, Math.max(count - 1, 0));

  const heading = useRef<HTMLHeadingElement>(null);
  const [turns, setTurns] = useState(0);
  useLayoutEffect(() => {
    if (turns === 0) return;
    heading.current?.focus({ preventScroll: true });
    heading.current?.scrollIntoView({ block: "start" });
  }, [turns]);

  /** A chosen chapter begins at the top of the window, for the eye as for the keys. */
  function turnTo(place: number): void {
    show({ ...shown, index: place });
    setTurns(turns + 1);
    if (!reading) return;
    const query = new URLSearchParams(search);
    query.set("chapter", String(place + 1));
    void navigate({ ...location, search: `?${query}` }, { replace: true });
  }

  return { index, turnTo, heading };
}

const STILL_MS = 200;

/** A page that is opened again lies where it was left, also within the chapter. */
function usePlaceWithin(article: { current: HTMLElement | null }, work: ShownWork, index: number, isOn: boolean): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: a chapter that is turned to begins at its top
  useLayoutEffect(() => {
    const read = isOn ? readSoFar(work, index) : 0;
    const place = article.current?.getBoundingClientRect();
    if (place && read > 0) scrollTo({ top: scrollY + place.top + read * place.height, behavior: "instant" });
  }, [work.id]);
  useLayoutEffect(() => {
    if (!isOn) return;
    let timer = 0;
    const keep = () => {
      const place = article.current?.getBoundingClientRect();
      if (place) saveReadingPosition(work, index, Math.max(0, -place.top / place.height));
    };
    const wait = () => {
      clearTimeout(timer);
      timer = window.setTimeout(keep, STILL_MS);
    };
    keep();
    const leave = listen({ scroll: wait, pagehide: keep });
    return () => {
      clearTimeout(timer);
      keep();
      leave();
    };
  }, [article, work, index, isOn]);
}

const CONTROLS = "input, select, textarea, video, audio, dialog, [contenteditable]";

/** The arrows turn to the chapter before and the next one, in the direction in which the work is read. */
function useArrowKeys(article: { current: HTMLElement | null }, isOn: boolean, turn: (step: number) => void): void {
  const go = useEffectEvent(turn);
  useEffect(() => {
    if (!isOn) return;
    const heed = (event: KeyboardEvent) => {
      const { key, target } = event;
      if (key !== "ArrowLeft" && key !== "ArrowRight") return;
      if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return;
      if (!article.current || (target as Element).closest(CONTROLS) || document.querySelector("dialog[open]")) return;
      const isBackwards = getComputedStyle(article.current).direction === "rtl";
      go((key === "ArrowRight") !== isBackwards ? 1 : -1);
    };
    return listen({ keydown: heed });
  }, [isOn, article]);
}
