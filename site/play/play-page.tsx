import { useEffect, useEffectEvent, useLayoutEffect, useState } from "react";
import { useNavigate, useParams, useSearchParams } from "react-router";
import { usePart } from "../controls/store";
import { beginVisit, meetOthers, sessionOf } from "../conversation/conversations";
import { type PlayPlace, readPlace, readWords } from "../conversation/play-place";
import { followOthers } from "../requests/news";
import { StoryPlayView } from "./story-play-view";

/** The page of one world, at "/play/" and the world's id. */
export function PlayPage() {
  const { id = "" } = useParams();
  const [query] = useSearchParams();
  const place = readPlace(id, query);
  return <Visit key={`${id}:${place.isPreview}`} place={place} words={readWords(query)} />;
}

function Visit({ place, words }: { place: PlayPlace; words: string }) {
  const [session] = useState(() => sessionOf(place));
  const world = usePart(session, state => state.world);
  const alert = usePart(session, state => state.alert);
  const isDraftOnly = usePart(session, state => state.isDraftOnly);
  const navigate = useNavigate();
  // Before the first picture, which would hold up the requests.
  useLayoutEffect(() => beginVisit(session, words), [session, words]);
  useEffect(() => followOthers(() => void meetOthers(session)), [session]);
  const showPreview = useEffectEvent(() => navigate(`/play/${place.id}?preview=draft`, { replace: true }));
  useEffect(() => {
    if (isDraftOnly) void showPreview();
  }, [isDraftOnly]);

  if (world) return <StoryPlayView session={session} world={world} />;
  if (!alert) return <p className="loading">加载中…</p>;
  return (
    <main className="wr-empty">
      <p role="alert">{alert}</p>
      <a className="wr-btn" href="/studio">
        返回我的创作
      </a>
    </main>
  );
}
