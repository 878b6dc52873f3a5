import { useEffect, useEffectEvent, useState } from "react";
import { useLocation, useNavigate, useParams, useSearchParams } from "react-router";
import { Button, ButtonLink } from "../controls/pieces";
import { usePart } from "../controls/store";
import { useUnsaved } from "../controls/unsaved";
import { beginAnew, openConversation, refreshWorld } from "../conversation/conversations";
import { type PlayPlace, readPlace, readWords, withoutWords } from "../conversation/play-place";
import { createPlay, type Manner, type Play, playing } from "../conversation/play-state";
import { useVisit } from "../conversation/use-visit";
import { useHost } from "../requests/host";
import { listen } from "../requests/listen";
import { pathOf, signInPath } from "../requests/return-path";
import { useSession } from "../requests/session";
import { streamWithRecovery } from "../requests/stream-recovery";
import { StoryPlayView } from "./story-play-view";

/** Over a network, a connection can break while the service goes on writing. */
const playingOnline: Manner = { ...playing, stream: streamWithRecovery };

interface PageParts {
  /** The visit that the page's entry has begun already, perhaps to another world. */
  early?: Play;
}

/** The page of one world, at "/play/" and the world's id. */
export function PlayPage({ early }: PageParts) {
  const { id = "" } = useParams();
  const [query] = useSearchParams();
  const place = readPlace(id, query);
  return <Visit key={`${id}:${place.isPreview}`} place={place} early={early} words={readWords(query)} />;
}

function Visit({ place, words, early }: PageParts & { place: PlayPlace; words: string }) {
  // A window of the application begins before it has asked who reads: there it is always the same one.
  const host = useHost();
  const { ready, user } = useSession();
  const [play] = useState(() =>
    early?.place.id === place.id && early.place.isPreview === place.isPreview
      ? early
      : createPlay(place, ready && !user, host.application ? playing : playingOnline),
  );
  const world = usePart(play, state => state.world);
  const alert = usePart(play, state => state.alert);
  const isDraftOnly = usePart(play, state => state.isDraftOnly);
  const isReading = usePart(play, state => !!state.arriving);
  const navigate = useNavigate();
  const location = useLocation();
  const [brought] = useState(words);
  useVisit(play, brought);
  useOwnWords(play, words);
  // A reply ends with its window. An online service finishes it for whoever comes back.
  useUnsaved(isReading && !!host.application);
  useEffect(() => host.application?.onSave(id => void openConversation(play, id)), [host, play]);
  // What a draft is called comes with its version. All of a world's settings come too, which is too much for each reply.
  useEffect(() => (play.place.isPreview ? undefined : listen({ focus: () => void refreshWorld(play) })), [play]);
  const isMissing = !world && !!alert;
  useEffect(
    () => (isMissing ? listen({ online: () => void beginAnew(play, play.state.draft) }) : undefined),
    [isMissing, play],
  );
  const showPreview = useEffectEvent(() => navigate(`/play/${place.id}?preview=draft`, { replace: true }));
  useEffect(() => {
    if (isDraftOnly) void showPreview();
  }, [isDraftOnly]);

  if (world) return <StoryPlayView play={play} world={world} />;
  if (!alert) return <p className="loading">加载中…</p>;
  return (
    <main id="l-main" className="wr-empty" lang="zh-Hans" dir="ltr">
      <p role="alert">{alert}</p>
      <p className="ui-actions">
        <Button onClick={() => void beginAnew(play, play.state.draft)}>重新载入</Button>
        {play.isGuest ? (
          <ButtonLink to={signInPath(pathOf(location))}>登录后继续</ButtonLink>
        ) : (
          <ButtonLink to="/studio">返回我的创作</ButtonLink>
        )}
      </p>
    </main>
  );
}

/** Once its reader has sent the words of the address, or changed them, the page loaded anew is to show what they wrote. */
function useOwnWords(play: Play, words: string): void {
  const [, setQuery] = useSearchParams();
  const areOwn = usePart(play, ({ opening, draft }) => opening.state === "ready" && draft !== words);
  const forget = useEffectEvent(() => setQuery(withoutWords, { replace: true }));
  useEffect(() => {
    if (words && areOwn) forget();
  }, [words, areOwn]);
}
