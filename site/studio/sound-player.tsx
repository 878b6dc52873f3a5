import { useRef, useState } from "react";
import { pictureAddress } from "../../kit/picture-address";
import { WorldIcon } from "../worlds/world-icon";

/** Lets the author listen to a sound of the work, and find a place in it. */
export function SoundPlayer({ address }: { address: string }) {
  const sound = useRef<HTMLAudioElement>(null);
  const [isPlaying, setPlaying] = useState(false);
  const [time, setTime] = useState(0);
  const [length, setLength] = useState(0);
  const [hasFailed, setFailed] = useState(false);
  const toggle = () => {
    if (isPlaying) sound.current?.pause();
    // It also fails when the author pauses before anything has come. What can't be played tells `onError`.
    else sound.current?.play().catch(() => {});
  };
  return (
    <>
      {/* biome-ignore lint/a11y/useMediaCaption: music without words */}
      <audio
        ref={sound}
        src={pictureAddress(address)}
        preload="metadata"
        onPlay={() => setPlaying(true)}
        onPause={() => setPlaying(false)}
        onTimeUpdate={event => setTime(event.currentTarget.currentTime)}
        onDurationChange={event => setLength(event.currentTarget.duration)}
        onError={() => setFailed(true)}
      />
      {hasFailed ? (
        <p className="l-muted">这段音频无法播放，请重新上传。</p>
      ) : (
        <div className="st-player">
          <button type="button" aria-label={isPlaying ? "暂停" : "播放"} onClick={toggle}>
            <WorldIcon name={isPlaying ? "pause" : "play"} />
          </button>
          <input
            type="range"
            aria-label="播放位置"
            min={0}
            max={length || 1}
            step="any"
            value={time}
            onChange={({ target }) => {
              if (sound.current) sound.current.currentTime = Number(target.value);
            }}
          />
          <span className="l-muted" dir="ltr">
            {clock(time)} / {clock(length)}
          </span>
        </div>
      )}
    </>
  );
}

const clock = (seconds: number): string =>
  `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, "0")}`;
