import { type CSSProperties, type ReactNode, type RefObject, use, useEffect, useMemo, useRef, useState } from "react";
import { useLocation } from "react-router";
import type { WorldSummary } from "../../contract/online";
import { CosmicIcon } from "../controls/cosmic-icon";
import { MotionToggle } from "../controls/motion-toggle";
import { Button, ButtonLink, Choices } from "../controls/pieces";
import { realmContext } from "../controls/realm-context";
import { realmText, titleText } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { listen } from "../requests/listen";
import { pathOf } from "../requests/return-path";
import { useSession } from "../requests/session";
import { WorldCover } from "../worlds/world-cover";
import { WorldIcon } from "../worlds/world-icon";
import { tagNames, worldStyleVars } from "../worlds/world-palette";
import { exploreGenres, type Genre } from "./explore-choices";
import { recallOwn, rememberOwn } from "./own-memory";
import "./realm.css";
import { filterRealmWorlds, REALM_SIZE } from "./realm-worlds";
import { scrollToWorldLibrary } from "./scroll-to-library";

export interface RealmParts {
  /** The page of the library that is shown below. */
  worlds: WorldSummary[];
  isLoading: boolean;
  failure: string;
  genre: Genre;
  onGenre(genre: Genre): void;
  onRetry(): void;
}

/** The worlds of the list below as planets over the sea, six at a time. One of them is chosen and tells what it is about. */
export function RealmExplorer({ worlds: list, isLoading: isBusy, failure, genre, onGenre, onRetry }: RealmParts) {
  const { lang, dir } = useLanguage();
  const text = (key: Parameters<typeof realmText>[0]) => realmText(key, lang);
  const isMoving = !!use(realmContext)?.active;
  const worlds = useMemo(() => filterRealmWorlds(failure ? [] : list), [list, failure]);
  const { chosen, choose, forget } = useChosenWorld(worlds, genre, isBusy);
  const realm = Math.floor(
    Math.max(
      0,
      worlds.findIndex(({ id }) => id === chosen?.id),
    ) / REALM_SIZE,
  );
  const realms = Math.max(1, Math.ceil(worlds.length / REALM_SIZE));
  const isClosed = isBusy || realms < 2;

  function travel(step: 1 | -1): void {
    const next = worlds[((realm + step + realms) % realms) * REALM_SIZE];
    if (!isClosed && next) choose(next.id);
  }

  return (
    <section
      className={`l-realm${isMoving ? " is-moving" : ""}`}
      aria-labelledby="l-realm-title"
      aria-busy={isBusy}
      lang={lang}
      dir={dir}
    >
      <header>
        <div>
          <h1 id="l-realm-title">{text("title")}</h1>
          <p>{text("subtitle")}</p>
        </div>
        <MotionToggle />
      </header>
      <div className="l-words l-realm-genres" role="group" aria-label={text("filters")}>
        <Choices
          of={[["", text("all")], ...exploreGenres.map(one => [one, text(`genre.${one}`)] as const)]}
          chosen={genre}
          // Closed altogether, it would lose the focus.
          aria-disabled={isBusy}
          onChoose={one => {
            if (isBusy || one === genre) return;
            forget(one);
            onGenre(one);
          }}
        />
      </div>
      <StarMap name={text("map")} isMoving={isMoving} onTravel={travel}>
        {worlds.slice(realm * REALM_SIZE, (realm + 1) * REALM_SIZE).map((world, place) => (
          <Planet
            key={world.id}
            world={world}
            place={places[place]}
            isChosen={world === chosen}
            onChoose={() => choose(world.id)}
          />
        ))}
      </StarMap>
      {(isBusy || !chosen) && (
        <div className="l-map-status" role={failure ? "alert" : "status"}>
          <CosmicIcon name="explore" size={28} />
          <h2>{text(isBusy ? "loading" : failure ? "error" : "empty")}</h2>
          {!isBusy && <p>{text("empty_hint")}</p>}
          {!isBusy && failure && <Button onClick={onRetry}>{text("retry")}</Button>}
        </div>
      )}
      {chosen && <Destination world={chosen} />}
      <footer>
        <button
          type="button"
          aria-label={text("previous")}
          data-steps=""
          disabled={isClosed}
          onClick={() => travel(-1)}
        >
          <WorldIcon name="back" />
        </button>
        <p role="status">
          {text("group")}{" "}
          <b dir="ltr">
            {realm + 1} / {realms}
          </b>
        </p>
        <button type="button" aria-label={text("next")} data-steps="" disabled={isClosed} onClick={() => travel(1)}>
          <WorldIcon name="arrow" />
        </button>
        {chosen && <p className="l-muted l-map-hint">{text("select_hint")}</p>}
        {/* biome-ignore lint/a11y/useValidAnchor: the link alone would also change the address */}
        <a
          href="#l-world-library"
          onClick={event => {
            event.preventDefault();
            scrollToWorldLibrary({ focus: true, smooth: true });
          }}
        >
          {text("list")}
        </a>
      </footer>
    </section>
  );
}

const KEY = "ltxy-realm-v1";

export function readRealmState(reader = ""): { genre: string; selected: string } {
  const { genre, selected } = recallOwn(KEY, reader);
  return {
    genre: typeof genre === "string" ? genre : "",
    selected: typeof selected === "string" ? selected : "",
  };
}

/** The planet that the reader has chosen, as long as it is on the map; else the first one. */
function useChosenWorld(worlds: WorldSummary[], genre: Genre, isBusy: boolean) {
  const reader = useSession().user?.id ?? "";
  const [choice, setChoice] = useState(() => readRealmState(reader));
  const found = worlds.find(({ id }) => id === choice.selected);
  const [first] = worlds;
  // Until the new list is there, the old one stays as it is.
  if (!isBusy && first && (!found || choice.genre !== genre)) setChoice({ genre, selected: first.id });
  return {
    chosen: found ?? first,
    choose(selected: string) {
      setChoice({ genre, selected });
      rememberOwn(KEY, reader, { genre, selected });
    },
    /** Another genre begins with its first world. */
    forget: (next: Genre) => rememberOwn(KEY, reader, { genre: next, selected: "" }),
  };
}

interface Place {
  /** Of the planet's middle, in hundredths of the map. */
  x: number;
  y: number;
  /** In pixels. */
  size: number;
}

const places: Place[] = [
  { x: 48, y: 43, size: 112 },
  { x: 20, y: 20, size: 76 },
  { x: 80, y: 22, size: 82 },
  { x: 15, y: 72, size: 70 },
  { x: 64, y: 80, size: 65 },
  { x: 87, y: 65, size: 68 },
];

interface PlanetParts {
  world: WorldSummary;
  place: Place | undefined;
  isChosen: boolean;
  onChoose(): void;
}

const Planet = ({ world, place = { x: 50, y: 50, size: 70 }, isChosen, onChoose }: PlanetParts) => (
  <button
    type="button"
    className="l-planet"
    aria-pressed={isChosen}
    aria-controls="l-destination"
    aria-label={world.name}
    style={
      {
        ...worldStyleVars(world),
        "--x": `${place.x}%`,
        "--y": `${place.y}%`,
        "--planet": `${place.size}px`,
      } as CSSProperties
    }
    onClick={onChoose}
  >
    <WorldCover app={world} isFirst />
    <span translate="no">{world.name}</span>
  </button>
);

interface MapParts {
  name: string;
  isMoving: boolean;
  onTravel(step: 1 | -1): void;
  children: ReactNode;
}

const LEAST_SWIPE = 60;

/** The chart under the planets. A swipe over it leads to the next realm. */
function StarMap({ name, isMoving, onTravel, children }: MapParts) {
  const pressed = useRef<{ pointer: number; x: number; y: number } | null>(null);
  const map = useRef<HTMLDivElement>(null);
  const chart = useRef<HTMLDivElement>(null);
  useLean(map, chart, isMoving);

  function release({ pointerId, clientX, clientY }: React.PointerEvent): void {
    const start = pressed.current;
    pressed.current = null;
    if (start?.pointer !== pointerId) return;
    const [x, y] = [clientX - start.x, clientY - start.y];
    if (Math.abs(x) > LEAST_SWIPE && Math.abs(x) > 1.5 * Math.abs(y)) onTravel(x < 0 ? 1 : -1);
  }

  return (
    <div
      ref={map}
      className="l-star-map"
      role="group"
      aria-label={name}
      onPointerDown={({ target, pointerId, clientX, clientY }) => {
        if (!(target as Element).closest("button, a")) pressed.current = { pointer: pointerId, x: clientX, y: clientY };
      }}
      onPointerUp={release}
      onPointerCancel={() => {
        pressed.current = null;
      }}
    >
      <div ref={chart} className="l-sky-chart">
        <svg
          className="l-orbits"
          viewBox="0 0 600 450"
          preserveAspectRatio="none"
          fill="none"
          stroke="currentColor"
          aria-hidden="true"
        >
          <ellipse cx="290" cy="230" rx="245" ry="119" transform="rotate(-24 290 230)" />
          <ellipse cx="290" cy="230" rx="205" ry="170" transform="rotate(-24 290 230)" />
          <ellipse cx="290" cy="230" rx="125" ry="205" transform="rotate(37 290 230)" />
          {/* the graduation of the second one */}
          <ellipse
            className="l-degrees"
            pathLength="360"
            cx="290"
            cy="230"
            rx="205"
            ry="170"
            transform="rotate(-24 290 230)"
          />
        </svg>
        {children}
      </div>
    </div>
  );
}

/** While the sky moves, the chart leans a little towards the pointer. */
function useLean(map: RefObject<HTMLElement | null>, chart: RefObject<HTMLElement | null>, isMoving: boolean): void {
  useEffect(() => {
    const [area, layer] = [map.current, chart.current];
    if (!isMoving || !area || !layer) return;
    let frame = 0;
    const lean = ({ pointerType, clientX, clientY }: PointerEvent) => {
      if (pointerType !== "mouse") return;
      frame ||= requestAnimationFrame(() => {
        frame = 0;
        const { left, top, width, height } = area.getBoundingClientRect();
        layer.style.translate = `${((clientX - left) / width - 0.5) * 10}px ${((clientY - top) / height - 0.5) * 8}px`;
      });
    };
    const rest = () => {
      cancelAnimationFrame(frame);
      frame = 0;
      layer.style.removeProperty("translate");
    };
    const leave = listen({ pointermove: lean, pointerleave: rest }, area);
    return () => {
      leave();
      rest();
    };
  }, [map, chart, isMoving]);
}

/** What the chosen world is about, and the way there. */
function Destination({ world }: { world: WorldSummary }) {
  const { lang } = useLanguage();
  const here = pathOf(useLocation());
  const { id, name, summary, tags, is_anonymous, author_name, creator } = world;
  const genre = tagNames(tags).slice(0, 2);
  return (
    <article
      id="l-destination"
      className="l-destination"
      aria-label={realmText("selection", lang)}
      style={worldStyleVars(world)}
    >
      <div className="l-destination-art">
        <WorldCover app={world} isFirst />
      </div>
      <div className="l-destination-copy">
        <p className="l-genre">{genre.join(" / ") || realmText("selection", lang)}</p>
        <h2 translate="no">{name}</h2>
        <p className="l-summary" translate="no">
          {summary || realmText("no_summary", lang)}
        </p>
        <p className="l-author" translate="no">
          {is_anonymous ? titleText("anonymous", lang) : author_name || creator?.name}
        </p>
        <ButtonLink className="primary" to={`/app/${encodeURIComponent(id)}`} state={{ exploreReturnTo: here }}>
          {realmText("enter", lang)}
          <WorldIcon name="arrow" />
        </ButtonLink>
      </div>
    </article>
  );
}
