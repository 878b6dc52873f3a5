import { memo, useEffect, useLayoutEffect, useRef, useState } from "react";
import { html, nothing } from "../../kit/markup";
import { cutPlainText } from "../../kit/text-pieces";
import { showMessage } from "../texts/message";
import { hasHtmlTags } from "../texts/prose";
import type { DisplayTexts } from "./display-text";

interface MessageTextProps {
  text: string;
  texts: DisplayTexts;
  /** Shown as it stands, without rules and Markdown. */
  isPlain?: boolean;
  isEdited?: boolean;
}

/** What a message says, after the author's display rules. */
export const MessageText = memo(function MessageText({ text, texts, isPlain, isEdited }: MessageTextProps) {
  const shown = useShownText(text, texts);
  if (!isPlain) return <RichText text={shown} isEdited={isEdited} />;
  const pieces = cutPlainText(text);
  return (
    <div className="bubble wr-prose l-txt-content" translate="no" ref={sampleSurface}>
      {pieces.length === 1
        ? text
        : pieces.map((piece, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: they never change places
            <div key={at} className="md-piece">
              {piece}
            </div>
          ))}
      {isEdited && <small className="l-edited">{EDITED}</small>}
    </div>
  );
});

const EDITED = "（已编辑）";

function RichText({ text, isEdited }: Pick<MessageTextProps, "text" | "isEdited">) {
  const bubble = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const after = isEdited ? html`<small class="l-edited">${EDITED}</small>` : nothing;
    if (bubble.current) showMessage(bubble.current, text, { after });
    sampleSurface(bubble.current);
  }, [text, isEdited]);
  return <div className={`bubble wr-prose${hasHtmlTags(text) ? " html-msg" : ""}`} translate="no" ref={bubble} />;
}

/** Slow rules are worked out elsewhere; until then the text stands without them. */
function useShownText(text: string, texts: DisplayTexts): string {
  const found = texts.find(text);
  const [late, setLate] = useState({ text: "", shown: "" });
  useEffect(() => {
    if (found !== null) return;
    let isWanted = true;
    void texts.complete(text).then(shown => isWanted && setLate({ text, shown }));
    return () => {
      isWanted = false;
    };
  }, [found, text, texts]);
  if (found !== null) return found;
  return late.text === text ? late.shown : texts.quickly(text);
}

/**
 * Given as `ref` of a message's bubble: its ground is faded later, and needs its own colour at full strength for that.
 * Asked at once, a story that is half drawn would be laid out, and lose its place.
 */
function sampleSurface(bubble: HTMLElement | null): void {
  if (!bubble || bubble.classList.contains("html-msg")) return;
  requestAnimationFrame(() => {
    const colour = getComputedStyle(bubble).backgroundColor;
    if (colour && colour !== "transparent" && colour !== "rgba(0, 0, 0, 0)")
      bubble.style.setProperty("--reader-native-fill", `rgb(from ${colour} r g b / 1)`);
  });
}
