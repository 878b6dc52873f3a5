import type { PlayConfig } from "../../contract/play";
import { usePart } from "../controls/store";
import { IntroStep } from "../conversation/intro-step";
import { Opening } from "../conversation/opening";
import type { Play } from "../conversation/play-state";
import { WorldArrival } from "../worlds/world-arrival";

/** How a story begins: the world introduces itself, asks who the player is, and tells its opening. */
export function Beginning({ play, config }: { play: Play; config: PlayConfig }) {
  const world = usePart(play, state => state.world);
  const texts = usePart(play, state => state.texts);
  const work = usePart(play, state => state.work);
  const opening = usePart(play, state => state.opening.state);
  const hasMessages = usePart(play, state => state.messages.length > 0);
  const isToldBefore = usePart(play, state => !!state.statement && !state.hasOlder);
  /** Until the story goes on. */
  const isAsked = usePart(
    play,
    ({ introDone, showIntro, messages }) =>
      !introDone && (showIntro || messages.length === 0) && !messages.some(row => row.query),
  );
  const isOpen = opening === "ready" || opening === "none";
  const isEmpty = !hasMessages && isOpen;
  return (
    <>
      {isEmpty && world && <WorldArrival app={world} hasTitlePage={!play.place.isPreview} />}
      {isAsked && isOpen && <IntroStep play={play} config={config} />}
      {(isEmpty ? !work : isToldBefore && hasMessages) && (
        <Opening play={play} config={config} texts={texts} hasBegun={!isEmpty} />
      )}
    </>
  );
}
