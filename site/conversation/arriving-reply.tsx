import { useEffect, useRef } from "react";
import { showMessage } from "../texts/message";
import type { DisplayTexts } from "./display-text";
import type { Play } from "./play-state";

interface ArrivingParts {
  play: Play;
  texts: DisplayTexts;
}

/** The reply that is being written. It is drawn once a frame, and what stands there already stays as it is. */
export function ArrivingReply({ play, texts }: ArrivingParts) {
  const bubble = useRef<HTMLDivElement>(null);
  useEffect(() => {
    let frame = 0;
    let drawn = "";
    let isWaiting = false;

    async function draw(): Promise<void> {
      frame = 0;
      const text = play.state.arriving;
      if (text === drawn || isWaiting) return;
      isWaiting = true;
      const shown = texts.find(text) ?? (await texts.complete(text));
      isWaiting = false;
      if (!bubble.current) return;
      drawn = text;
      showMessage(bubble.current, soFar(shown), { isArriving: true });
      look();
    }
    function look(): void {
      if (play.state.arriving !== drawn) frame ||= requestAnimationFrame(() => void draw());
    }
    look();
    play.listeners.add(look);
    return () => {
      play.listeners.delete(look);
      cancelAnimationFrame(frame);
    };
  }, [play, texts]);
  return (
    <article className="msg bot arriving" aria-busy="true">
      <div className="bubble wr-prose" translate="no" ref={bubble}>
        <p className="l-waiting">思考中…</p>
      </div>
    </article>
  );
}

/** A code block that has only begun ends here, so that it already looks as it will. */
const soFar = (text: string): string => (text.split("```").length % 2 ? text : `${text}\n\`\`\``);
