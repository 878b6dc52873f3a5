import { focusDraft } from "./draft-box";
import type { PlaySession } from "./play-session";
import { sendTurn } from "./play-turns";

/** Words to go on with, which would be the player's own. Each is sent as it stands. */
export const Suggestions = ({ session, texts }: { session: PlaySession; texts: string[] }) => (
  <div className="wr-suggest" translate="no">
    {texts.map(text => (
      <button
        type="button"
        key={text}
        onClick={() => {
          // The words go, and whoever works by keyboard would be left nowhere.
          focusDraft();
          void sendTurn(session, text);
        }}
      >
        {text}
      </button>
    ))}
  </div>
);
