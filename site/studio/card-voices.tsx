import { type ReactNode, useEffect, useRef } from "react";
import type { StudioVoice } from "../../contract/studio";
import { Arriving } from "../controls/arriving";
import { ask } from "../controls/ask";
import { FileButton } from "../controls/file-button";
import { beginAction, endAction } from "../controls/keep-focus";
import { Outcome } from "../controls/outcome";
import { Button, TextButton } from "../controls/pieces";
import { change } from "../controls/store";
import { useAction } from "../controls/use-action";
import { type Loaded, useLoaded } from "../controls/use-loaded";
import { useHost } from "../requests/host";
import { describeRequestError, siteApi } from "../requests/site-api";
import { readDataUrl } from "../requests/uploads";
import { useEditor, useWork } from "./editor-context";
import { Field } from "./fields";
import { studioVoices } from "./studio-choices";
import { setWish, useWish } from "./wishes";
import { beginStep, changeVoice, setConfigField, tellFailure, type VoiceKind } from "./work-editor";

interface MadeVoice {
  voice_id: string;
  trial_url?: string;
}

/** Voices that a service has made can be heard before they are taken. */
type LibraryVoice = StudioVoice & { prompt?: string; preview_url?: string; charged?: boolean };

/** The voice of a character card: one that is there, or one that a service makes. */
export function CardVoices() {
  const editor = useEditor();
  const { application } = useHost();
  const chosen = useWork(({ config }) => config.char_voice_id ?? "");
  const making = useWork(state => state.voice);
  const voices = useLoaded(() => siteApi.list<LibraryVoice>("/my/voices"), "voices", { keptAs: "voices" });
  const player = useRef<HTMLAudioElement>(null);
  const choose = (id: string) => setConfigField(editor, "char_voice_id", id);

  function playVoicePreview(address: string | undefined): void {
    if (!player.current || !address) return;
    player.current.src = address;
    player.current.play().catch(() => {});
  }

  const isBusy = !!making.work;
  useEffect(() => {
    if (!isBusy) return undefined;
    // The focus stays with the button that was pressed.
    beginAction();
    return endAction;
  }, [isBusy]);

  async function make(work: VoiceKind, done: string, request: () => Promise<MadeVoice>): Promise<void> {
    changeVoice(editor, { work, notice: "", failure: "" });
    try {
      const { voice_id, trial_url = "" } = await request();
      // Whoever has chosen another one meanwhile finds it among theirs.
      if ((editor.state.config.char_voice_id ?? "") === chosen) choose(voice_id);
      const trials = { ...editor.state.voice.trials, [work]: trial_url };
      changeVoice(editor, { trials, notice: `${done}${voice_id}` });
      playVoicePreview(trial_url);
      void voices.reload();
    } catch (error) {
      changeVoice(editor, { failure: describeRequestError(error) });
    }
    changeVoice(editor, { work: "" });
  }

  const trial = (address: string) =>
    address && <TextButton onClick={() => playVoicePreview(address)}>▶ 试听</TextButton>;
  const isListed = studioVoices.some(voice => voice.id === chosen);
  return (
    <Field id="voice" name="专属音色" note="（汐屿聊天语音播报时使用）">
      <select id="voice" value={chosen} onChange={event => choose(event.target.value)}>
        {studioVoices.map(({ id, label }) => (
          <option key={id} value={id}>
            {id ? `${label}（${id}）` : label}
          </option>
        ))}
        {!isListed && <option value={chosen}>{chosen}（自定义音色）</option>}
      </select>
      <p className="l-muted">{application && "本机支持选择已安装音色。"}音色设计与复刻需要专用语音服务。</p>
      <div className="st-voices">
        <VoiceDesign
          isBusy={isBusy}
          isAtWork={making.work === "design"}
          onMake={request => void make("design", "音色设计成功：", request)}
        >
          {trial(making.trials.design)}
        </VoiceDesign>
        <VoiceClone
          isBusy={isBusy}
          isAtWork={making.work === "clone"}
          onMake={request => void make("clone", "音色复刻成功：", request)}
        >
          {trial(making.trials.clone)}
        </VoiceClone>
      </div>
      <Outcome of={making} />
      <VoiceLibrary voices={voices} onPlay={playVoicePreview} onUse={choose} />
      {/* biome-ignore lint/a11y/useMediaCaption: a voice says a sentence that stands beside it */}
      <audio ref={player} hidden />
    </Field>
  );
}

interface MakingParts {
  /** One voice is made at a time. */
  isBusy: boolean;
  /** The voice that is being made is this one. */
  isAtWork: boolean;
  onMake(request: () => Promise<MadeVoice>): void;
  /** Lets the author hear what came of it. */
  children: ReactNode;
}

function VoiceDesign({ isBusy, isAtWork, onMake, children }: MakingParts) {
  const [prompt, voice] = useWish("voice");
  const [preview_text, trial] = useWish("voice_trial");

  function designVoice(): void {
    onMake(async () => {
      if (!prompt.trim() || !preview_text.trim()) throw new Error("请填写音色描述与试听文本");
      return siteApi.post("/voice-design", { prompt, preview_text });
    });
  }

  return (
    <div>
      <label className="ui-field">
        ① 音色设计：音色描述 prompt
        <input
          className="st-sheet"
          placeholder="例如：温柔可爱的少女音，语速稍慢，带一点撒娇"
          translate="no"
          value={prompt}
          onChange={event => setWish(voice, event.target.value)}
        />
      </label>
      <label className="ui-field">
        试听文本
        <input
          className="st-sheet book"
          placeholder="例如：你好呀，我是你新设计的音色～"
          translate="no"
          value={preview_text}
          onChange={event => setWish(trial, event.target.value)}
        />
      </label>
      <div className="st-row">
        <Button className="small" disabled={isBusy} onClick={designVoice}>
          {isAtWork ? "生成中…" : "✨ 生成音色并试听"}
        </Button>
        {children}
      </div>
    </div>
  );
}

const MOST_SAMPLE_BYTES = 20 * 1024 * 1024;
const sampleTypes = "audio/mpeg,audio/mp4,audio/x-m4a,audio/wav,.mp3,.m4a,.wav";

function VoiceClone({ isBusy, isAtWork, onMake, children }: MakingParts) {
  const editor = useEditor();
  const sample = useWork(state => state.voice.sample);
  const [text, trial] = useWish("clone_trial");

  function pickCloneSample(file: File): void {
    if (file.size > MOST_SAMPLE_BYTES) tellFailure(editor, new Error("音频不能超过 20MB"));
    else {
      beginStep(editor);
      changeVoice(editor, { sample: file });
    }
  }

  const cloneVoice = (file: File) =>
    onMake(async () =>
      siteApi.post("/voice-clone", {
        audio_data_url: await readDataUrl(file),
        preview_text: text,
        prompt_text: text,
      }),
    );

  return (
    <div>
      <div className="ui-field st-upload">
        ② 快速复刻：
        <FileButton className="wr-btn small" accept={sampleTypes} onFile={pickCloneSample}>
          上传原音频
        </FileButton>
        <small>{sample ? sample.name : "（mp3/m4a/wav，10秒~5分钟，≤20MB）"}</small>
      </div>
      <label className="ui-field">
        试听文本（留空使用默认句）
        <input
          className="st-sheet book"
          placeholder="例如：大家好，我是复刻出来的新音色。"
          translate="no"
          value={text}
          onChange={event => setWish(trial, event.target.value)}
        />
      </label>
      <div className="st-row">
        <Button className="small" disabled={isBusy || !sample} onClick={() => sample && cloneVoice(sample)}>
          {isAtWork ? "复刻中…" : "🎚 复刻音色并试听"}
        </Button>
        {children}
      </div>
    </div>
  );
}

interface LibraryParts {
  voices: Loaded<LibraryVoice[]>;
  onPlay(address: string): void;
  onUse(id: string): void;
}

/** The voices that the author has had made. */
function VoiceLibrary({ voices, onPlay, onUse }: LibraryParts) {
  const editor = useEditor();
  const { application } = useHost();

  function use(id: string): void {
    onUse(id);
    change(editor, { notice: `已使用音色 ${id.slice(0, 20)}…`, error: "" });
  }

  const removeVoice = useAction(async (voice_id: string) => {
    changeVoice(editor, { notice: "", failure: "" });
    if (!(await ask(`从素材库移除该音色？${application ? "" : "（已收的音色费不退）"}`, "移除"))) return;
    await siteApi.post("/my/voices/delete", { voice_id });
    await voices.reload();
  });

  return (
    <>
      <h3 className="st-sub">🎨 我的音色素材库（{voices.value?.length ?? 0}，永久可用）</h3>
      <Outcome of={removeVoice} />
      <Arriving of={voices}>
        {items => (
          <>
            {items.length === 0 && (
              <p className="l-muted">还没有自定义音色，用上面的「音色设计 / 快速复刻」创建一个吧～</p>
            )}
            <div className="st-voice-list">
              {items.map(({ voice_id, kind, prompt, preview_url, charged }) => (
                <div key={voice_id} className="ui-line" title={prompt || voice_id}>
                  <span translate="no">
                    {kind === "clone" ? "🎚" : "🎨"} {voice_id.slice(0, 30)}…
                  </span>
                  <span className={charged ? "of-status done" : "of-status"}>{charged ? "已激活" : "未激活"}</span>
                  <div className="ui-actions">
                    {preview_url && (
                      <TextButton title="试听" onClick={() => onPlay(preview_url)}>
                        ▶
                      </TextButton>
                    )}
                    <TextButton onClick={() => use(voice_id)}>使用</TextButton>
                    <TextButton
                      title="从素材库移除"
                      aria-label="从素材库移除"
                      disabled={removeVoice.isBusy}
                      onClick={() => void removeVoice.run(voice_id)}
                    >
                      ✕
                    </TextButton>
                  </div>
                </div>
              ))}
            </div>
          </>
        )}
      </Arriving>
    </>
  );
}
