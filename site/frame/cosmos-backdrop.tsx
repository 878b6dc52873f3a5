import { useEffect, useRef, useState } from "react";
import "./sky.css";
import { createStarfield, type Starfield } from "./starfield";

/** The sky that turns behind every page, the stars before it, and the sea, which stands still. */
export function CosmosBackdrop({ active, author }: { active: boolean; author: boolean }) {
  const [hasPicture, setHasPicture] = useState(true);
  return (
    <div
      className={`l-global-backdrop l-cosmic-universe${active ? " is-moving" : ""}`}
      aria-hidden="true"
      data-author-theme={author}
    >
      {hasPicture && <Galaxy onError={() => setHasPicture(false)} />}
      <StarCanvas active={active} />
      <div className="l-cosmos-veil" />
    </div>
  );
}

const DESKTOP = { src: "/art/cosmos-desktop-20261028.jpg", width: 1672, height: 941 };
const MOBILE = { src: "/art/cosmos-mobile-20261028.jpg", width: 941, height: 1672 };

function Galaxy({ onError }: { onError(): void }) {
  const [picture] = useState(() => (matchMedia("(max-aspect-ratio: 3/4)").matches ? MOBILE : DESKTOP));
  return (
    <div className="l-cosmos-galaxy">
      <picture>
        <source media="(max-aspect-ratio: 3/4)" srcSet={MOBILE.src} />
        <source media="(min-aspect-ratio: 3/4)" srcSet={DESKTOP.src} />
        <img {...picture} alt="" loading="lazy" decoding="async" fetchPriority="high" onError={onError} />
      </picture>
    </div>
  );
}

function StarCanvas({ active }: { active: boolean }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const [stars, setStars] = useState<Starfield | null>(null);
  const [restored, setRestored] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each return of the canvas's drawing takes new stars
  useEffect(() => {
    let created: Starfield | undefined;
    // What draws them takes a while to start, and the page comes first.
    const waiting = requestIdleCallback(
      () => {
        if (!canvas.current) return;
        created = createStarfield(canvas.current, () => setRestored(count => count + 1));
        setStars(created);
      },
      { timeout: 2000 },
    );
    return () => {
      cancelIdleCallback(waiting);
      created?.dispose();
    };
  }, [restored]);
  useEffect(() => stars?.setActive(active), [stars, active]);
  return <canvas ref={canvas} className="l-cosmos-stars" />;
}
