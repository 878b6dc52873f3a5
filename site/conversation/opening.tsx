import type { PlayConfig } from "../../contract/play";
import { Button } from "../controls/pieces";
import { usePart } from "../controls/store";
import type { DisplayTexts } from "./display-text";
import { MessageText } from "./message-text";
import type { Play } from "./play-state";
import { sendTurn } from "./play-turns";
import { Suggestions } from "./suggestions";

interface OpeningParts {
  play: Play;
  config: PlayConfig;
  texts: DisplayTexts;
  /** The player has answered. What the story begins with stays. */
  hasBegun: boolean;
}

const RANDOM = 2;

/** What stands on the page before the first message: how the story begins, and what could be said to it. */
export function Opening({ play, config, texts, hasBegun }: OpeningParts) {
  const canAnswer = usePart(play, state => !!state.openId || play.isGuest) && !hasBegun;
  const statement = usePart(play, state => state.statement) || config.opening_statement;
  const { preset_chats, suggested_questions } = config;
  return (
    <section className="l-opening">
      {statement ? (
        <MessageText text={statement} texts={texts} />
      ) : (
        <p className="l-muted">点击左侧「新对话」开始吧～</p>
      )}
      {canAnswer && preset_chats.length > 0 && <Presets play={play} config={config} />}
      {canAnswer && suggested_questions.length > 0 && (
        <>
          <h3>💡 你还可以问</h3>
          <Suggestions play={play} texts={suggested_questions} />
        </>
      )}
    </section>
  );
}

/** The author's words for whoever doesn't know how to begin. */
export const Presets = ({ play, config: { preset_chats, preset_type } }: Pick<OpeningParts, "play" | "config">) => (
  <>
    <h3>💬 选择一段开场白</h3>
    {preset_type === RANDOM && !play.isGuest ? (
      <Button onClick={() => void sendTurn(play, anyOf(preset_chats))}>🎲 随机开场</Button>
    ) : (
      <Suggestions play={play} texts={preset_chats} />
    )}
  </>
);

const anyOf = (texts: string[]): string => texts[Math.floor(Math.random() * texts.length)] ?? "";
