import { useEffect, useState } from "react";
import type { ApiConfiguration } from "../../contract/online";
import { describeByok, readByokConfigs, setByokEnabled, setSelectedByokId, useByokChoice } from "../controls/byok";
import { OwnModels } from "../controls/own-models";
import { Button, TextLink } from "../controls/pieces";
import { useAction } from "../controls/use-action";
import { useLoaded } from "../controls/use-loaded";
import { useSession } from "../requests/session";

type Kind = ApiConfiguration["type"];

const kinds: [type: Kind, name: string][] = [
  ["text", "💬 文本对话"],
  ["image", "🖼 图片生成"],
  ["tts", "🔊 语音合成"],
];

const typeOf = ({ type }: ApiConfiguration): Kind => type || "text";

const CHANGE_MS = 620;

/** Whether the whole site uses its own models or the reader's, and which of these. */
export function ModelBar() {
  const { user } = useSession();
  const { on, chosen } = useByokChoice();
  const configurations = useLoaded(readByokConfigs, user?.id ?? null, { keptAs: "explore.models" }).value?.items ?? [];
  /** Of which one was chosen last. */
  const [kind, setKind] = useState<Kind>("text");
  const latest = useByokChoice(kind).chosen;
  const texts = configurations.filter(one => typeOf(one) === "text");
  const change = useAction(async () => {
    await new Promise(resolve => setTimeout(resolve, CHANGE_MS));
    setByokEnabled(!on);
  });

  const firstText = !chosen && texts[0]?.id;
  useEffect(() => {
    if (firstText) setSelectedByokId(firstText);
  }, [firstText]);

  return (
    <>
      <details className="l-models">
        <summary>模型与接口设置</summary>
        <div>
          <Button
            aria-pressed={on}
            title="开启后全站（游玩/聊天/生图）使用你的自定义 API，不消耗平台积分"
            onClick={() => void change.run()}
          >
            🌐 自定义API模式·{on ? "开" : "关"}
          </Button>
          {configurations.length > 0 && (
            <select
              title="选择全站生效的自定义配置（图片/语音在对应页面切换）"
              translate="no"
              value={latest}
              onChange={({ target }) => {
                const one = configurations.find(({ id }) => id === target.value);
                if (!one) return;
                setSelectedByokId(one.id, typeOf(one));
                setKind(typeOf(one));
              }}
            >
              {kinds.map(([type, name]) => {
                const ofKind = configurations.filter(one => typeOf(one) === type);
                return ofKind.length > 0 && <OwnModels key={type} label={name} items={ofKind} />;
              })}
            </select>
          )}
          <p className="l-muted">{describeByok(on, configurations, chosen)}</p>
          <TextLink to="/user?tab=byok">管理配置</TextLink>
        </div>
      </details>
      {change.isBusy && <ModeChange isOn={!on} />}
    </>
  );
}

const ModeChange = ({ isOn }: { isOn: boolean }) => (
  <div className="l-mode-change" role="status">
    <svg width="72" height="72" viewBox="0 0 72 72" aria-hidden="true">
      <circle cx="36" cy="36" r="34.5" fill="none" stroke="currentColor" />
      <path fill="currentColor" d="M36 1.5a34.5 34.5 0 0 1 0 69 17.25 17.25 0 0 1 0-34.5 17.25 17.25 0 0 0 0-34.5z" />
      <circle cx="36" cy="18.75" r="4" fill="currentColor" />
      <circle cx="36" cy="53.25" r="4" fill="var(--ui-night)" />
    </svg>
    <p>切换中…</p>
    <small>正在切换至 {isOn ? "自定义 API 模式" : "官方 API 模式"}</small>
  </div>
);
