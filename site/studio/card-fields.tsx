import { useEffect, useRef, useState } from "react";
import type { StudioVoice } from "../../contract/studio";
import { ask } from "../core/ask";
import { FileButton } from "../core/file-button";
import { siteApi } from "../core/site-api";
import { change } from "../core/store";
import { studioVoices } from "../core/studio-choices";
import { readDataUrl, uploadMedia } from "../core/uploads";
import { useEditor, useWork } from "./editor-context";
import { Field } from "./fields";
import { ImageLibraryButton } from "./image-library";
import { AddressInput } from "./medium-field";
import { setConfigField, tellFailure } from "./work-editor";
import { takeFile } from "./work-media";
import { WorkPicture } from "./work-picture";

/** The face and the voice of a character card. */
export function CardFields() {
  const editor = useEditor();
  const avatar = useWork(({ config }) => config.char_avatar ?? "");
  const setAvatar = (value: string) => setConfigField(editor, "char_avatar", value);
  const isPicture = /^(?:\/|http|data:image\/)/.test(avatar);

  async function take(file: File): Promise<void> {
    const address = await takeFile(editor, file, uploadMedia);
    if (address !== undefined) setAvatar(address);
  }

  return (
    <div className="st-card">
      <Field name="🎴 角色卡" note="（供「汐屿聊天」选择角色）">
        <div className="st-cover">
          <WorkPicture address={isPicture ? avatar : ""} sign={isPicture ? "🎭" : avatar || "🎭"} label="头像" />
          <div>
            {/* biome-ignore lint/a11y/noLabelWithoutControl: the box is in it */}
            <label className="ui-field">
              头像表情（或图片 URL，表情会显示在汐屿聊天里）
              <AddressInput placeholder="🎭 或 https://…" value={avatar} onChange={setAvatar} />
            </label>
            <div className="st-row">
              <FileButton className="l-btn small" accept="image/*" onFile={file => void take(file)}>
                上传头像
              </FileButton>
              <ImageLibraryButton target="avatar" onPick={setAvatar}>
                🖼 仓库
              </ImageLibraryButton>
            </div>
          </div>
        </div>
        <p className="l-muted">
          人设请填写在下方「提示词」中；开场问候填写在「其他设置 →
          对话开场白」。在本机发布后，角色卡会出现在「vozi」的角色卡书架。
        </p>
      </Field>
      <Voices />
    </div>
  );
}

interface MadeVoice {
  voice_id: string;
  trial_url?: string;
}

/** Voices that a service has made can be heard before they are taken. */
type LibraryVoice = StudioVoice & { prompt?: string; preview_url?: string; charged?: boolean };

const MOST_SAMPLE_BYTES = 20 * 1024 * 1024;
const sampleTypes = "audio/mpeg,audio/mp4,audio/x-m4a,audio/wav,.mp3,.m4a,.wav";

const loadVoiceLibrary = async (): Promise<LibraryVoice[]> =>
  (await siteApi.get<{ items: LibraryVoice[] }>("/my/voices")).items;

function Voices() {
  const editor = useEditor();
  const chosen = useWork(({ config }) => config.char_voice_id ?? "");
  const [voices, setVoices] = useState<LibraryVoice[]>([]);
  const [description, setDescription] = useState("");
  const [designText, setDesignText] = useState("");
  const [sample, setSample] = useState<File | null>(null);
  const [cloneText, setCloneText] = useState("");
  const [work, setWork] = useState<"design" | "clone" | null>(null);
  const [trials, setTrials] = useState({ design: "", clone: "" });
  const player = useRef<HTMLAudioElement>(null);
  const choose = (id: string) => setConfigField(editor, "char_voice_id", id);

  useEffect(() => {
    loadVoiceLibrary().then(setVoices, () => {});
  }, []);

  function playVoicePreview(address: string | undefined): void {
    if (!player.current || !address) return;
    player.current.src = address;
    player.current.play().catch(() => {});
  }

  async function make(kind: "design" | "clone", notice: string, request: () => Promise<MadeVoice>): Promise<void> {
    setWork(kind);
    change(editor, { error: "" });
    try {
      const { voice_id, trial_url = "" } = await request();
      choose(voice_id);
      setTrials({ ...trials, [kind]: trial_url });
      playVoicePreview(trial_url);
      loadVoiceLibrary().then(setVoices, () => {});
      change(editor, { notice: `${notice}${voice_id}` });
    } catch (error) {
      tellFailure(editor, error);
    }
    setWork(null);
  }

  async function designVoice(): Promise<void> {
    if (!description.trim() || !designText.trim()) return tellFailure(editor, new Error("请填写音色描述与试听文本"));
    await make("design", "音色设计成功：", () =>
      siteApi.post("/voice-design", { prompt: description, preview_text: designText }),
    );
  }

  const cloneVoice = async (file: File) =>
    make("clone", "音色复刻成功：", async () =>
      siteApi.post("/voice-clone", {
        audio_data_url: await readDataUrl(file),
        preview_text: cloneText,
        prompt_text: cloneText,
      }),
    );

  async function removeVoice(voice_id: string): Promise<void> {
    if (!(await ask("从素材库移除该音色？（已收的音色费不退）", "移除"))) return;
    try {
      await siteApi.post("/my/voices/delete", { voice_id });
      setVoices(await loadVoiceLibrary());
    } catch (error) {
      tellFailure(editor, error);
    }
  }

  const isListed = studioVoices.some(voice => voice.id === chosen);
  const trial = (address: string) =>
    address && (
      <button type="button" className="l-btn text" onClick={() => playVoicePreview(address)}>
        ▶ 试听
      </button>
    );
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
      <p className="l-muted">本机支持选择已安装音色。音色设计与复刻需要专用语音服务。</p>
      <div className="st-voices">
        <div>
          <label className="ui-field">
            ① 音色设计：音色描述 prompt
            <input
              className="st-sheet"
              placeholder="例如：温柔可爱的少女音，语速稍慢，带一点撒娇"
              translate="no"
              value={description}
              onChange={event => setDescription(event.target.value)}
            />
          </label>
          <label className="ui-field">
            试听文本
            <input
              className="st-sheet book"
              placeholder="例如：你好呀，我是你新设计的音色～"
              translate="no"
              value={designText}
              onChange={event => setDesignText(event.target.value)}
            />
          </label>
          <div className="st-row">
            <button type="button" className="l-btn small" disabled={!!work} onClick={() => void designVoice()}>
              {work === "design" ? "生成中…" : "✨ 生成音色并试听"}
            </button>
            {trial(trials.design)}
          </div>
        </div>
        <div>
          <div className="ui-field st-upload">
            ② 快速复刻：
            <FileButton
              className="l-btn small"
              accept={sampleTypes}
              onFile={file =>
                file.size > MOST_SAMPLE_BYTES ? tellFailure(editor, new Error("音频不能超过 20MB")) : setSample(file)
              }
            >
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
              value={cloneText}
              onChange={event => setCloneText(event.target.value)}
            />
          </label>
          <div className="st-row">
            <button
              type="button"
              className="l-btn small"
              disabled={!!work || !sample}
              onClick={() => sample && void cloneVoice(sample)}
            >
              {work === "clone" ? "复刻中…" : "🎚 复刻音色并试听"}
            </button>
            {trial(trials.clone)}
          </div>
        </div>
      </div>
      <h3 className="st-sub">🎨 我的音色素材库（{voices.length}，永久可用）</h3>
      {voices.length === 0 && <p className="l-muted">还没有自定义音色，用上面的「音色设计 / 快速复刻」创建一个吧～</p>}
      {voices.map(({ voice_id, kind, prompt, preview_url, charged }) => (
        <div key={voice_id} className="ui-line" title={prompt || voice_id}>
          <span translate="no">
            {kind === "clone" ? "🎚" : "🎨"} {voice_id.slice(0, 30)}…
          </span>
          <span className={charged ? "of-status done" : "of-status"}>{charged ? "已激活" : "未激活"}</span>
          <div className="ui-actions">
            {preview_url && (
              <button type="button" className="l-btn text" title="试听" onClick={() => playVoicePreview(preview_url)}>
                ▶
              </button>
            )}
            <button
              type="button"
              className="l-btn text"
              onClick={() => {
                choose(voice_id);
                change(editor, { notice: `已使用音色 ${voice_id.slice(0, 20)}…` });
              }}
            >
              使用
            </button>
            <button
              type="button"
              className="l-btn text"
              title="从素材库移除"
              onClick={() => void removeVoice(voice_id)}
            >
              ✕
            </button>
          </div>
        </div>
      ))}
      {/* biome-ignore lint/a11y/useMediaCaption: a voice says a sentence that stands beside it */}
      <audio ref={player} hidden />
    </Field>
  );
}
