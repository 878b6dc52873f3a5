import { type CSSProperties, type RefObject, useEffect, useEffectEvent, useRef, useState } from "react";
import type { Scene } from "../../contract/works";
import { Button, TextButton } from "../controls/pieces";
import { useLanguage } from "../languages/use-language";
import { listen } from "../requests/listen";
import type { ShownWork } from "./creative-work";
import { useMediaUrl } from "./media-token";
import { showWithin } from "./show-within";
import { WorkPicture } from "./work-picture";

/** A motion comic: the film that was made of it, or its scenes one after another. */
export function MotionComicPlayer({ work }: { work: ShownWork }) {
  const { t } = useLanguage();
  // Whoever has muted one work hears nothing of the next.
  const [isMuted, setMuted] = useState(false);
  const { scenes = [], rendered_video_url } = work.content;
  const film = useMediaUrl(rendered_video_url);
  const key = `${work.id} ${work.revision_id}`;
  if (film) return <Film key={key} work={work} film={film} />;
  if (scenes.length === 0) return <p className="lip-content empty">{t("ip.label.empty")}</p>;
  return <Storyboard key={key} scenes={scenes} isMuted={isMuted} language={work.language} onMute={setMuted} />;
}

function Film({ work, film }: { work: ShownWork; film: string }) {
  const { t } = useLanguage();
  const video = useRef<HTMLVideoElement>(null);
  useWhenHidden(() => video.current?.pause());
  const { scenes, subtitle_url } = work.content;
  const subtitles = useMediaUrl(subtitle_url);
  const poster = useMediaUrl(scenes?.[0]?.image_url);
  return (
    <div className="lip-content lip-player lip-film">
      {/* biome-ignore lint/a11y/useMediaCaption: not every film has subtitles */}
      <video
        ref={video}
        className="lip-screen"
        src={film}
        controls
        playsInline
        preload="metadata"
        poster={poster || undefined}
      >
        {subtitles && (
          <track
            default
            kind="subtitles"
            src={subtitles}
            srcLang={work.language ?? "zh-Hans"}
            label={t("ip.field.caption")}
          />
        )}
      </video>
      <a className="wr-btn text" href={film} target="_blank" rel="noopener noreferrer">
        {t("ip.action.read")}
      </a>
    </div>
  );
}

interface BoardParts {
  scenes: Scene[];
  language?: string;
  isMuted: boolean;
  onMute(isMuted: boolean): void;
}

function Storyboard({ scenes, language, isMuted, onMute }: BoardParts) {
  const { t } = useLanguage();
  const narration = useRef<HTMLAudioElement>(null);
  const strip = useRef<HTMLDivElement>(null);
  const { index, scene, duration, isPlaying, elapsed, round, goTo, toggle } = useShow(scenes, narration);
  const player = useRef<HTMLDivElement>(null);
  const voice = useMediaUrl(scene?.audio_url);
  useEffect(() => showWithin(strip.current, strip.current?.children[index]), [index]);
  useEffect(() => {
    if (isPlaying) player.current?.querySelector(".lip-screen")?.scrollIntoView({ block: "nearest" });
  }, [isPlaying]);
  return (
    <div className="lip-content lip-player" ref={player}>
      <p className="l-muted">{t("ip.motion.storyboard_preview")}</p>
      <Screen
        key={`${index} ${round}`}
        scene={scene}
        language={language}
        duration={duration}
        isPlaying={isPlaying}
        empty={t("ip.label.empty")}
      />
      <audio ref={narration} src={voice || undefined} preload="none" muted={isMuted} />
      <div className="lip-controls">
        <button
          type="button"
          aria-label={t("ip.reader.previous")}
          data-steps=""
          disabled={index === 0}
          onClick={() => goTo(index - 1)}
        >
          ‹
        </button>
        <Button className="primary" onClick={toggle}>
          {t(isPlaying ? "ip.motion.pause" : "ip.motion.play")}
        </Button>
        <button
          type="button"
          aria-label={t("ip.reader.next")}
          data-steps=""
          disabled={index === scenes.length - 1}
          onClick={() => goTo(index + 1)}
        >
          ›
        </button>
        <span dir="ltr">
          {index + 1} / {scenes.length}
        </span>
        <TextButton onClick={() => onMute(!isMuted)}>{t(isMuted ? "ip.motion.unmute" : "ip.motion.mute")}</TextButton>
      </div>
      <div
        className="ui-tide"
        role="progressbar"
        aria-label={t("ip.label.duration_seconds")}
        aria-valuemin={0}
        aria-valuemax={duration}
        aria-valuenow={Math.round(elapsed)}
        style={{ "--done": `${(elapsed / duration) * 100}%` } as CSSProperties}
      />
      <div className="lip-strip" ref={strip}>
        {scenes.map(({ image_url }, place) => (
          <button
            // biome-ignore lint/suspicious/noArrayIndexKey: a scene is its place
            key={place}
            type="button"
            aria-label={`${t("ip.field.caption")} ${place + 1}`}
            aria-current={place === index || undefined}
            onClick={() => goTo(place)}
          >
            <WorkPicture address={image_url} loading="lazy">
              <i />
            </WorkPicture>
            <span>{place + 1}</span>
          </button>
        ))}
      </div>
    </div>
  );
}

interface ScreenParts extends Pick<BoardParts, "language"> {
  scene?: Scene;
  duration: number;
  isPlaying: boolean;
  empty: string;
}

const moves = new Set<unknown>(["still", "zoom_in", "zoom_out", "pan_left", "pan_right"]);

function Screen({ scene, language, duration, isPlaying, empty }: ScreenParts) {
  const video = useMediaUrl(scene?.video_url);
  const move = moves.has(scene?.camera) ? scene?.camera : "zoom_in";
  const style = { "--duration": `${duration}s`, animationPlayState: isPlaying ? "running" : "paused" };
  return (
    <div className="lip-screen">
      {video ? (
        // biome-ignore lint/a11y/useMediaCaption: the caption lies over the picture
        <video src={video} controls playsInline preload="metadata" />
      ) : (
        <WorkPicture address={scene?.image_url} className={`lip-move-${move}`} style={style as CSSProperties}>
          <span className="empty">{empty}</span>
        </WorkPicture>
      )}
      {scene?.caption && (
        <p lang={language} dir="auto">
          {scene.caption}
        </p>
      )}
    </div>
  );
}

const TICK_MS = 200;

/** How long a scene is shown, in seconds. */
const durationOf = (scene?: Scene): number => Math.min(Math.max(Number(scene?.duration) || 5, 2), 60);

/** Which scene is shown, and how far it has got. */
function useShow(scenes: Scene[], narration: RefObject<HTMLAudioElement | null>) {
  // `round` counts how often the show has begun anew.
  const [state, setState] = useState({ index: 0, elapsed: 0, isPlaying: false, round: 0 });
  const { elapsed, isPlaying, round } = state;
  const index = Math.min(state.index, scenes.length - 1);
  const scene = scenes[index];
  const duration = durationOf(scene);
  const reached = useRef(0);
  useEffect(() => {
    reached.current = elapsed;
  }, [elapsed]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new round begins as a new scene does
  useEffect(() => {
    if (!isPlaying) return;
    const begun = performance.now() - reached.current * 1000;
    const timer = setInterval(() => {
      const seconds = Math.min((performance.now() - begun) / 1000, duration);
      const isOver = seconds >= duration;
      if (!isOver) return setState(state => ({ ...state, elapsed: seconds }));
      if (index < scenes.length - 1) return setState(state => ({ ...state, index: index + 1, elapsed: 0 }));
      setState(state => ({ ...state, elapsed: duration, isPlaying: false }));
    }, TICK_MS);
    return () => clearInterval(timer);
  }, [isPlaying, index, round, duration, scenes.length]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new round begins as a new scene does
  useEffect(() => {
    const voice = narration.current;
    if (!voice?.src || !isPlaying) return;
    voice.currentTime = reached.current;
    // The browser may refuse, and the show goes on without a voice.
    voice.play().catch(() => {});
    return () => voice.pause();
  }, [isPlaying, index, round, scene?.audio_url, narration]);

  useWhenHidden(() => setState(state => ({ ...state, isPlaying: false })));

  return {
    index,
    scene,
    duration,
    elapsed,
    isPlaying,
    round,
    goTo(place: number) {
      if (place !== index) setState({ ...state, index: place, elapsed: 0 });
    },
    toggle() {
      const isOver = index === scenes.length - 1 && elapsed >= duration;
      if (!isPlaying && isOver) setState({ index: 0, elapsed: 0, isPlaying: true, round: round + 1 });
      else setState({ ...state, isPlaying: !isPlaying });
    },
  };
}

function useWhenHidden(stop: () => void): void {
  const rest = useEffectEvent(stop);
  useEffect(() => listen({ visibilitychange: () => document.hidden && rest() }, document), []);
}
