import type { PlayConfig } from "../../contract/play";
import { usePart } from "../controls/store";
import type { DisplayTexts } from "./display-text";
import { MessageText } from "./message-text";
import type { PlaySession } from "./play-session";
import { sendTurn } from "./play-turns";
import { Suggestions } from "./suggestions";

interface OpeningParts {
  session: PlaySession;
  config: PlayConfig;
  texts: DisplayTexts;
  /** The player has answered. What the story begins with stays. */
  hasBegun: boolean;
}

const RANDOM = 2;

/** What stands on the page before the first message: how the story begins, and what could be said to it. */
export function Opening({ session, config, texts, hasBegun }: OpeningParts) {
  const canAnswer = usePart(session, state => !!state.openId || session.isGuest) && !hasBegun;
  const statement = usePart(session, state => state.statement) || config.opening_statement;
  const { preset_chats, preset_type, suggested_questions } = config;
  return (
    <section className="l-opening">
      {statement ? (
        <MessageText text={statement} texts={texts} />
      ) : (
        <p className="l-muted">点击左侧「新对话」开始吧～</p>
      )}
      {canAnswer && preset_chats.length > 0 && (
        <>
          <h3>💬 选择一段开场白</h3>
          {preset_type === RANDOM && !session.isGuest ? (
            <button type="button" className="wr-btn" onClick={() => void sendTurn(session, anyOf(preset_chats))}>
              🎲 随机开场
            </button>
          ) : (
            <Suggestions session={session} texts={preset_chats} />
          )}
        </>
      )}
      {canAnswer && suggested_questions.length > 0 && (
        <>
          <h3>💡 你还可以问</h3>
          <Suggestions session={session} texts={suggested_questions} />
        </>
      )}
    </section>
  );
}

const anyOf = (texts: string[]): string => texts[Math.floor(Math.random() * texts.length)] ?? "";
