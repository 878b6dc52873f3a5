import { useEffect, useEffectEvent, useLayoutEffect, useState } from "react";
import { Link, useLocation, useNavigate, useParams, useSearchParams } from "react-router";
import { change, usePart } from "../controls/store";
import { beginVisit, meetOthers, openConversation } from "../conversation/conversations";
import { type PlayPlace, readPlace, readWords } from "../conversation/play-place";
import { createSession, type PlaySession } from "../conversation/play-session";
import { keep } from "../conversation/unsent-line";
import { useHost } from "../requests/host";
import { followOthers } from "../requests/news";
import { pathOf, signInPath } from "../requests/return-path";
import { useSession } from "../requests/session";
import { StoryPlayView } from "./story-play-view";

interface PageParts {
  /** The visit that the page's entry has begun already, perhaps to another world. */
  early?: PlaySession;
}

/** The page of one world, at "/play/" and the world's id. */
export function PlayPage({ early }: PageParts) {
  const { id = "" } = useParams();
  const [query] = useSearchParams();
  const place = readPlace(id, query);
  return <Visit key={`${id}:${place.isPreview}`} {...{ place, early }} words={readWords(query)} />;
}

function Visit({ place, words, early }: PageParts & { place: PlayPlace; words: string }) {
  // A window of the application begins before it has asked who reads: there it is always the same one.
  const { ready, user, needsSignIn } = useSession();
  const [session] = useState(() =>
    early?.place.id === place.id && early.place.isPreview === place.isPreview
      ? early
      : createSession(place, ready && !user),
  );
  const world = usePart(session, state => state.world);
  const alert = usePart(session, state => state.alert);
  const isDraftOnly = usePart(session, state => state.isDraftOnly);
  const navigate = useNavigate();
  const location = useLocation();
  const host = useHost();
  // Before the first picture, which would hold up the requests.
  useLayoutEffect(() => beginVisit(session, words), [session, words]);
  useEffect(() => followOthers(host, () => void meetOthers(session)), [host, session]);
  useEffect(() => {
    if (!needsSignIn) return;
    // The reader has signed in again, and goes on here.
    return () => {
      if (!session.visit) return;
      change(session, { alert: "" });
      void meetOthers(session);
    };
  }, [needsSignIn, session]);
  useEffect(() => host.application?.onSave(id => void openConversation(session, id)), [host, session]);
  useEffect(() => {
    const leave = () => void keep(session.place, session.line);
    addEventListener("beforeunload", leave);
    return () => removeEventListener("beforeunload", leave);
  }, [session]);
  const showPreview = useEffectEvent(() => navigate(`/play/${place.id}?preview=draft`, { replace: true }));
  useEffect(() => {
    if (isDraftOnly) void showPreview();
  }, [isDraftOnly]);

  if (world) return <StoryPlayView session={session} world={world} />;
  if (!alert) return <p className="loading">加载中…</p>;
  return (
    <main id="l-main" className="wr-empty" lang="zh-Hans" dir="ltr">
      <p role="alert">{alert}</p>
      {session.isGuest ? (
        <Link className="wr-btn" to={signInPath(pathOf(location))}>
          登录后继续
        </Link>
      ) : (
        <Link className="wr-btn" to="/studio">
          返回我的创作
        </Link>
      )}
    </main>
  );
}
