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
  const introDone = usePart(play, state => state.introDone);
  const showIntro = usePart(play, state => state.showIntro);
  const isEmpty = !hasMessages && (opening === "ready" || opening === "none");
  return (
    <>
      {isEmpty && world && <WorldArrival app={world} hasTitlePage={!play.place.isPreview} />}
      {!introDone && (isEmpty || showIntro) && <IntroStep play={play} config={config} />}
      {(isEmpty ? !work : isToldBefore && hasMessages) && (
        <Opening play={play} config={config} texts={texts} hasBegun={!isEmpty} />
      )}
    </>
  );
}
