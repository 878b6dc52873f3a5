import { memo, useEffect, useMemo, useState } from "react";
import { hasHtmlTags, renderRichMessage } from "../core/rich-message";
import type { DisplayTexts } from "./display-text";
import { sampleSurface } from "./reader-appearance";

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
  const html = useMemo(
    () => renderRichMessage(shown) + (isEdited ? '<small class="l-edited">（已编辑）</small>' : ""),
    [shown, isEdited],
  );
  if (!isPlain)
    return (
      <div
        className={`bubble wr-prose${hasHtmlTags(shown) ? " html-msg" : ""}`}
        translate="no"
        ref={sampleSurface}
        // biome-ignore lint/security/noDangerouslySetInnerHtml: sanitised by what renders it
        dangerouslySetInnerHTML={{ __html: html }}
      />
    );
  return (
    <div className="bubble wr-prose l-txt-content" translate="no" ref={sampleSurface}>
      {text}
      {isEdited && <small className="l-edited">（已编辑）</small>}
    </div>
  );
});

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
