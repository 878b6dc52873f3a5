import type { PlayConfig } from "../../contract/play";
import { usePart } from "../controls/store";
import { IntroStep } from "../conversation/intro-step";
import { Opening } from "../conversation/opening";
import type { PlaySession } from "../conversation/play-session";
import { WorldArrival } from "../worlds/world-arrival";

/** How a story begins: the world introduces itself, asks who the player is, and tells its opening. */
export function Beginning({ session, config }: { session: PlaySession; config: PlayConfig }) {
  const world = usePart(session, state => state.world);
  const texts = usePart(session, state => state.texts);
  const work = usePart(session, state => state.work);
  const opening = usePart(session, state => state.opening.state);
  const hasMessages = usePart(session, state => state.messages.length > 0);
  const isToldBefore = usePart(session, state => !!state.statement && !state.hasOlder);
  const introDone = usePart(session, state => state.introDone);
  const showIntro = usePart(session, state => state.showIntro);
  const isEmpty = !hasMessages && (opening === "ready" || opening === "none");
  return (
    <>
      {isEmpty && world && <WorldArrival app={world} />}
      {!introDone && (isEmpty || showIntro) && <IntroStep session={session} config={config} />}
      {(isEmpty ? !work : isToldBefore && hasMessages) && (
        <Opening session={session} config={config} texts={texts} hasBegun={!isEmpty} />
      )}
    </>
  );
}
