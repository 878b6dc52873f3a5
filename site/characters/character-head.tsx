import { chatVoices, speechModels } from "../../contract/speech";
import type { ByokSelection } from "../controls/byok";
import { OwnModels } from "../controls/own-models";
import { TextButton } from "../controls/pieces";
import { usePart } from "../controls/store";
import { choosePlayModel } from "../conversation/play-state";
import { Face } from "./face";
import { modelGroups, type Talk } from "./talk";
import type { VoiceChoice } from "./voice-choice";

interface HeadParts {
  talk: Talk;
  hasModels: boolean;
  ownText: ByokSelection;
  ownVoice: ByokSelection;
  voice: VoiceChoice;
  speechPrice?(model: string): number;
  isWhole: boolean;
  isSideFolded: boolean;
  /** Lays characters and conversations over this one, or takes them away. */
  onSide(): void;
  onUnfold(): void;
  onModels(): void;
  onReading(): void;
  onCall(): void;
  onWhole(): void;
}

export function CharacterHead(parts: HeadParts) {
  const { talk, hasModels, ownText, voice, isWhole, isSideFolded } = parts;
  const { name, char_avatar } = talk.character;
  // Both would answer at the same time.
  const isBusy = usePart(talk.play, state => !!state.work);
  return (
    <header className="chat-head">
      <TextButton className="l-menu" title="角色与会话" onClick={parts.onSide}>
        ☰ 会话
      </TextButton>
      {isSideFolded && (
        <TextButton className="l-unfold-word" title="展开侧栏" onClick={parts.onUnfold}>
          🗂 侧栏
        </TextButton>
      )}
      <div className="l-title">
        <h1 className="ui-hidden">汐屿聊天 · {name}</h1>
        <Face avatar={char_avatar} />
        <b translate="no">{name}</b>
      </div>
      <TextButton title="展开/收起模型设置" aria-expanded={hasModels} onClick={parts.onModels}>
        ⚙ 模型设置 {hasModels ? "▲" : "▼"}
      </TextButton>
      {ownText.eff && <span className="l-own">🌐 自定义模式</span>}
      <TextButton
        title="开启后 AI 回复自动播报；也可点每条回复下方的 ▶ 播放"
        aria-pressed={voice.isReading}
        onClick={parts.onReading}
      >
        {voice.isReading ? "🔊 播报开" : "🔇 播报关"}
      </TextButton>
      <TextButton title="语音通话：按住说话，像打电话一样" disabled={isBusy} onClick={parts.onCall}>
        📞 通话
      </TextButton>
      <TextButton
        className="l-whole"
        title="全屏沉浸模式（隐藏侧栏/导航，只看对话）"
        aria-pressed={isWhole}
        onClick={parts.onWhole}
      >
        {isWhole ? "⛶ 退出沉浸" : "⛶ 沉浸"}
      </TextButton>
      {hasModels && <Models {...parts} />}
    </header>
  );
}

function Models({ talk, ownText, ownVoice, voice, speechPrice }: HeadParts) {
  const { play } = talk;
  const models = usePart(play, state => state.models);
  const model = usePart(play, state => state.model);
  return (
    <div className="l-talk-models">
      {ownText.eff ? (
        <OwnModelField
          label="文本模型 🌐"
          title="切换自定义文本模型（全站自定义模式）"
          group="🌐 我的自定义文本模型"
          own={ownText}
        />
      ) : (
        <label>
          文本模型
          <select value={model} onChange={event => choosePlayModel(play, event.target.value)}>
            {models.length === 0 && <option>{model}</option>}
            {modelGroups(models).map(group => {
              const options = group.models.map(({ id, label, model, price }) => (
                <option key={id} value={model} translate="no">
                  {label || model} · {price} 积分/千Token
                </option>
              ));
              return group.name ? (
                <optgroup key={group.name} label={group.name}>
                  {options}
                </optgroup>
              ) : (
                options
              );
            })}
          </select>
        </label>
      )}
      {ownVoice.eff ? (
        <OwnModelField
          label="语音模型 🌐"
          title="切换自定义语音模型（全站自定义模式）"
          group="🌐 我的自定义语音模型"
          own={ownVoice}
        />
      ) : (
        <label>
          语音模型
          <select value={voice.model} onChange={event => voice.setModel(event.target.value)}>
            {speechModels.map(({ id, label }) => (
              <option key={id} value={id}>
                {label}
                {speechPrice && ` · ${speechPrice(id)}积分/字符`}
              </option>
            ))}
          </select>
        </label>
      )}
      <label title="选择 AI 语音的音色">
        音色
        <select value={voice.voice} onChange={event => voice.setVoice(event.target.value)}>
          {!voice.voice && <option value="">跟随角色</option>}
          {chatVoices.map(({ id, label }) => (
            <option key={id} value={id}>
              {label}
            </option>
          ))}
        </select>
      </label>
    </div>
  );
}

interface OwnParts {
  label: string;
  title: string;
  group: string;
  own: ByokSelection;
}

const OwnModelField = ({ label, title, group, own }: OwnParts) => (
  <label title={title}>
    {label}
    <select value={own.eff?.id} onChange={event => own.setSel(event.target.value)}>
      <OwnModels label={group} items={own.items} />
    </select>
  </label>
);
