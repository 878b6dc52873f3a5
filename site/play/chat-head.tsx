import { useEffect, useRef, useState } from "react";
import type { PlayConfig, WorldApp } from "../../contract/play";
import { pictureAddress } from "../../kit/picture-address";
import type { ByokSelection } from "../controls/byok";
import { OwnModelSelect } from "../controls/own-models";
import { TextButton, TextLink } from "../controls/pieces";
import { change, usePart } from "../controls/store";
import { choosePlayModel, chosenModel, nothingTold, type Play } from "../conversation/play-state";
import { useHost } from "../requests/host";
import { WorldIcon } from "../worlds/world-icon";
import type { ReaderPreferences } from "./reader-settings";

interface HeadParts {
  play: Play;
  world: WorldApp;
  config: PlayConfig;
  reader: ReaderPreferences;
  ownModels: ByokSelection;
  isFull: boolean;
  isSideFolded: boolean;
  /** Lays the conversations over the story, or takes them away. */
  onSide(): void;
  onUnfold(): void;
  onSettings(): void;
}

/** The head of the page: the way back, and the settings that one touches once an evening. */
export function ChatHead(parts: HeadParts) {
  const { play, world, config, reader, ownModels, isFull, isSideFolded, onSide, onUnfold, onSettings } = parts;
  const { id, isPreview } = play.place;
  const { streaming } = reader.value;
  const { screen } = useHost();
  return (
    <header className="chat-head">
      <TextButton className="l-menu" title="会话列表" onClick={onSide}>
        ☰ 会话
      </TextButton>
      {isSideFolded && (
        <TextButton className="l-unfold-word" title="展开会话侧栏" onClick={onUnfold}>
          🗂 侧栏
        </TextButton>
      )}
      <div className="l-title">
        <TextLink to={`/${isPreview ? "studio" : "app"}/${id}`} aria-label={isPreview ? "返回编辑" : "返回作品详情"}>
          <WorldIcon name="back" />
        </TextLink>
        <small>当前世界</small>
        <h1 translate="no">{world.name}</h1>
      </div>
      {play.isGuest ? null : ownModels.eff ? (
        <OwnModelSelect {...ownModels} eff={ownModels.eff} title="切换自定义文本模型（全球自定义模式）" />
      ) : (
        <Models play={play} />
      )}
      {!play.isGuest && (
        <label className="l-stream">
          <input
            type="checkbox"
            checked={streaming}
            onChange={event => reader.change({ streaming: event.target.checked })}
          />
          流式
        </label>
      )}
      {config.bgm_url && <Music play={play} config={config} />}
      <TextButton title="聊天设置" onClick={onSettings}>
        ⚙ 设置
      </TextButton>
      {screen && (
        <TextButton
          aria-pressed={isFull}
          title={isFull ? "退出全屏（Esc / F11）" : "纯净模式（全屏，F11）"}
          onClick={() => {
            change(play, nothingTold);
            screen.set(!isFull).catch(() => change(play, { alert: "暂时无法切换全屏。" }));
          }}
        >
          {isFull ? "退出全屏" : "纯净模式"}
        </TextButton>
      )}
    </header>
  );
}

function Models({ play }: { play: Play }) {
  const models = usePart(play, state => state.models);
  const model = usePart(play, state => chosenModel(state)?.id ?? "");
  const { application } = useHost();
  return (
    <select aria-label="模型" value={model} onChange={event => choosePlayModel(play, event.target.value)}>
      {application && <option value="">跟随设置</option>}
      {models.map(({ id, label, price }) => (
        <option key={id} value={id} translate="no">
          {label}（{price}/1k）
        </option>
      ))}
    </select>
  );
}

/** The world's music. Browsers may refuse to begin before the reader has touched the page. */
function Music({ play, config }: Pick<HeadParts, "play" | "config">) {
  const isWanted = usePart(play, state => state.preferences.autoMusic);
  // Only the site has a switch for it.
  const { application } = useHost();
  const { bgm_url } = config;
  const beginsAlone = !!config.bgm_autoplay && (isWanted || !!application);
  const sound = useRef<HTMLAudioElement>(null);
  const button = useRef<HTMLButtonElement>(null);
  const [isPlaying, setPlaying] = useState(false);
  useEffect(() => {
    if (!beginsAlone) return;
    const begin = () => void sound.current?.play().catch(() => {});
    begin();
    const touched = new AbortController();
    const beginOnce = ({ target }: Event) => {
      touched.abort();
      // The button decides for itself.
      if (!button.current?.contains(target as Node)) begin();
    };
    for (const kind of ["pointerdown", "keydown"]) document.addEventListener(kind, beginOnce, touched);
    return () => touched.abort();
  }, [beginsAlone]);

  async function startMusic(): Promise<void> {
    change(play, nothingTold);
    await sound.current?.play().catch(({ name }: Error) => {
      // Silenced before it began, it hasn't failed.
      if (name !== "AbortError") change(play, { alert: "背景音乐暂时无法播放。" });
    });
  }

  return (
    <>
      <TextButton
        ref={button}
        aria-pressed={isPlaying}
        onClick={() => (isPlaying ? sound.current?.pause() : void startMusic())}
      >
        {isPlaying ? "🔊 音乐开" : "🔇 音乐"}
      </TextButton>
      {/* biome-ignore lint/a11y/useMediaCaption: Music without words. */}
      <audio
        ref={sound}
        src={pictureAddress(bgm_url)}
        loop
        onPlay={() => setPlaying(true)}
        onPause={() => setPlaying(false)}
      />
    </>
  );
}
