import { type CSSProperties, type RefObject, useEffect, useRef, useState } from "react";
import type { JacketStyle } from "../../contract/play";
import { Button } from "../controls/pieces";
import { useSiteSwitch } from "../requests/site-switch";
import { isVideoUrl } from "../requests/uploads";
import { posterManifest } from "./poster-manifest";
import { WorldIcon } from "./world-icon";
import type { WorldLooks } from "./world-palette";
import { WorldScene } from "./world-scene";
import "./world-cover.css";

interface CoveredWorld extends WorldLooks {
  jacket?: JacketStyle;
  /** The picture that stands for a moving cover. */
  jacket_poster?: string;
}

interface CoverParts {
  app: CoveredWorld;
  /** The world is shown by itself. */
  detail?: boolean;
  /** The cover stands where the page begins. */
  isFirst?: boolean;
  /** A moving cover moves. */
  isPlaying?: boolean;
}

/**
 * The cover of a world over its jacket or scene, which is seen when the cover takes its time, and when it doesn't load.
 * A moving cover starts only when the reader wants it to.
 */
export function WorldCover(props: CoverParts) {
  // Another cover begins from the beginning.
  return <Cover key={props.app.cover} {...props} />;
}

function Cover({ app, detail = false, isFirst = detail, isPlaying }: CoverParts) {
  const { name = "", cover = "", jacket, jacket_poster } = app;
  const isVideo = isVideoUrl(cover);
  const [picture, setPicture] = useState<"loading" | "ready" | "failed">("loading");
  const [video, setVideo] = useState<"loading" | "ready" | "failed">(isVideo ? "loading" : "failed");
  const box = useRef<HTMLDivElement>(null);
  const player = useRef<HTMLVideoElement>(null);
  const [poster, setPoster] = useState(jacket_poster);
  const address = !useSiteSwitch("no-images") && (isVideo ? poster : cover);
  useEffect(() => {
    if (!isVideo || jacket_poster) return;
    let isHere = true;
    void posterManifest().then(posters => {
      const found = Object.hasOwn(posters, cover) && posters[cover];
      if (isHere && typeof found === "string") setPoster(found);
    });
    return () => {
      isHere = false;
    };
  }, [isVideo, jacket_poster, cover]);
  useEffect(() => {
    if (isPlaying) player.current?.play().catch(() => {});
    else if (isPlaying === false) player.current?.pause();
  }, [isPlaying]);
  const isAwaited = !!address && picture === "loading";
  const isLate = useLate(box, isAwaited && !jacket);
  const isReady = !!address && picture === "ready";
  const states = [
    "l-world-cover",
    isAwaited && "l-cover-awaited",
    video === "ready" && "l-cover-ready",
    isReady && "l-image-ready",
  ];

  return (
    <div ref={box} className={states.filter(Boolean).join(" ")}>
      {jacket
        ? !isReady &&
          video !== "ready" && <span className="l-work-jacket" style={jacket as CSSProperties} aria-hidden="true" />
        : (isLate || !(isAwaited || isReady)) && <WorldScene app={app} portal={detail} />}
      {address && picture !== "failed" && (
        <img
          src={address}
          alt={detail ? `${name}的世界封面` : ""}
          width="600"
          height="760"
          decoding="async"
          loading={isFirst ? "eager" : "lazy"}
          draggable={false}
          onLoad={() => setPicture("ready")}
          onError={() => setPicture("failed")}
        />
      )}
      {video !== "failed" && (
        <video
          ref={player}
          src={cover}
          aria-label={detail ? `${name}的动态封面` : undefined}
          aria-hidden={!detail}
          muted
          loop
          playsInline
          preload="none"
          controls={detail}
          onLoadedData={() => setVideo("ready")}
          onError={() => setVideo("failed")}
        />
      )}
      {detail && video === "loading" && (
        <Button className="glass l-cover-play" onClick={() => player.current?.play().catch(() => setVideo("failed"))}>
          <WorldIcon name="arrow" />
          预览动态封面
        </Button>
      )}
      <span className="l-cover-sigil" aria-hidden="true">
        {Array.from(name)[0] ?? "屿"}
      </span>
    </div>
  );
}

const LATE_MS = 400;

/** Somebody has looked at the cover for a moment and its picture still isn't there. Most come before anybody sees that. */
function useLate(cover: RefObject<HTMLElement | null>, isAwaited: boolean): boolean {
  const [isLate, setLate] = useState(false);
  useEffect(() => {
    if (!isAwaited || !cover.current) return;
    let timer: ReturnType<typeof setTimeout>;
    const observer = new IntersectionObserver(seen => {
      clearTimeout(timer);
      if (seen.at(-1)?.isIntersecting) timer = setTimeout(() => setLate(true), LATE_MS);
    });
    observer.observe(cover.current);
    return () => {
      observer.disconnect();
      clearTimeout(timer);
    };
  }, [cover, isAwaited]);
  return isLate;
}
