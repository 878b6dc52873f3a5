import { Link, useLocation } from "react-router";
import { signInPath } from "../requests/return-path";
import { readOn } from "./draft-box";
import type { Play } from "./play-state";
import { sendTurn } from "./play-turns";

/** Words to go on with, which would be the player's own. Each is sent as it stands. */
export const Suggestions = ({ play, texts }: { play: Play; texts: string[] }) => (
  <div className="wr-suggest" translate="no">
    {texts.map(text =>
      play.isGuest ? (
        <WordsAfterSignIn key={text} text={text} />
      ) : (
        <button
          type="button"
          key={text}
          onClick={() => {
            // The words go, and whoever works by keyboard would be left nowhere.
            readOn(play);
            void sendTurn(play, text);
          }}
        >
          {text}
        </button>
      ),
    )}
  </div>
);

/** Whoever comes back from the sign-in finds the words in the input. */
function WordsAfterSignIn({ text }: { text: string }) {
  const { pathname } = useLocation();
  return <Link to={signInPath(`${pathname}?q=${encodeURIComponent(text)}`)}>{text}</Link>;
}
