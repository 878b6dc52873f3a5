import { useEffect, useEffectEvent, useRef } from "react";
import { showMessage } from "../texts/message";
import type { DisplayTexts } from "./display-text";
import type { PlaySession } from "./play-session";

interface ArrivingParts {
  session: PlaySession;
  texts: DisplayTexts;
  /** More lines have come in. */
  onGrow(): void;
}

/** The reply that is being written. It is drawn once a frame, and what stands there already stays as it is. */
export function ArrivingReply({ session, texts, onGrow }: ArrivingParts) {
  const bubble = useRef<HTMLDivElement>(null);
  const grow = useEffectEvent(onGrow);
  useEffect(() => {
    let frame = 0;
    let drawn = "";
    let isWaiting = false;

    async function draw(): Promise<void> {
      frame = 0;
      const text = session.state.arriving;
      if (text === drawn || isWaiting) return;
      isWaiting = true;
      const shown = texts.find(text) ?? (await texts.complete(text));
      isWaiting = false;
      if (!bubble.current) return;
      drawn = text;
      showMessage(bubble.current, soFar(shown), { isArriving: true });
      grow();
      look();
    }
    function look(): void {
      if (session.state.arriving !== drawn) frame ||= requestAnimationFrame(() => void draw());
    }
    look();
    session.listeners.add(look);
    return () => {
      session.listeners.delete(look);
      cancelAnimationFrame(frame);
    };
  }, [session, texts]);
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
