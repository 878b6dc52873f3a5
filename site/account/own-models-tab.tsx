import { type ChangeEvent, useState } from "react";
import type { ApiConfiguration, ModelHealth, ModelList } from "../../contract/online";
import { ActionButton } from "../controls/action-button";
import { Arriving } from "../controls/arriving";
import { ask } from "../controls/ask";
import { describeByok, readByokConfigs, setByokEnabled, useByokChoice } from "../controls/byok";
import { Outcome } from "../controls/outcome";
import { Button, Form, TextButton, Tick } from "../controls/pieces";
import { secretField } from "../controls/secret-field";
import { type Action, useAction, useTold } from "../controls/use-action";
import { type Edits, useEdits } from "../controls/use-edits";
import { useLoaded } from "../controls/use-loaded";
import { siteApi } from "../requests/site-api";
import type { TabParts } from "./tab-parts";

/** Models that the reader brings along. Their keys go to the service once, and never come back. */
export function OwnModelsTab({ user }: TabParts) {
  const { on, chosen } = useByokChoice();
  const configurations = useLoaded(readByokConfigs, user.id);
  const written = useEdits(empty, "own model");
  // A secret goes with the page.
  const [key, setKey] = useState("");
  const told = useTold();
  const saving = useAction(async () => {
    const { fields } = written;
    await siteApi.post("/user/byok", { ...fields, api_key: key });
    written.drop(fields, empty);
    setKey(now => (now === key ? "" : now));
    setByokEnabled(true);
    await configurations.reload();
    return "已保存并启用自定义 API（可继续添加多套配置，在「作品游玩 / 汐屿聊天」顶部切换）";
  }, told);
  const deleteByokConfig = useAction(async ({ id, name, model }: ApiConfiguration) => {
    if (!(await ask(`删除「${name || model}」？它的 API Key 也会删除。`, "删除"))) return;
    try {
      await siteApi.del(`/user/byok?id=${encodeURIComponent(id)}`);
      configurations.change(all => ({ ...all, items: all.items.filter(one => one.id !== id) }));
    } finally {
      // It may have been deleted on another device.
      await configurations.reload();
    }
    return "已删除该配置";
  }, told);
  function enable(isOn: boolean): void {
    told.clear();
    setByokEnabled(isOn);
  }
  return (
    <div className="l-account">
      <div>
        <h3>🌐 自定义模型 API（BYOK · 免费游玩通道）</h3>
        <p className="l-prose">
          可保存<b>多套</b> OpenAI 兼容接口（接口地址 + API Key + 模型名），在「作品游玩 / 汐屿聊天」顶部打开
          <b>自定义API开关</b>并选择任意一套——<b>调用你自己的模型，不消耗平台积分</b>
          。密钥加密存储、仅本人可见；支持各类大模型服务商（DeepSeek、MiniMax、通义千问/阿里云、智谱、Kimi、豆包、各家中转等），添加后点「📚
          读取模型」可自动列出该接口的可用模型。
        </p>
        <Arriving of={configurations}>
          {({ items }) =>
            items.length > 0 && (
              <>
                <Tick isOn={on} onChange={enable}>
                  启用自定义 API（游玩/聊天时优先使用我的模型）
                </Tick>
                <p className="l-muted l-model-state">{describeByok(on, items, chosen)}</p>
                {items.map(one => (
                  <ByokConfigCard
                    key={one.id}
                    config={one}
                    isResting={deleteByokConfig.isBusy}
                    onRemove={() => void deleteByokConfig.run(one)}
                  />
                ))}
              </>
            )
          }
        </Arriving>
        <Outcome of={deleteByokConfig} />
      </div>
      <NewConfiguration written={written} apiKey={key} onKey={setKey} saving={saving} />
    </div>
  );
}

const kinds = new Map<string, string>([
  ["text", "💬 文本"],
  ["image", "🖼 图片"],
  ["tts", "🔊 语音"],
]);

const MOST_NAMES = 10;

interface CardParts {
  config: ApiConfiguration;
  isResting: boolean;
  onRemove(): void;
}

/** Each waits for its own answers. */
function ByokConfigCard({ config, isResting, onRemove }: CardParts) {
  const { id, name, model, type, base_url, api_key_masked } = config;
  const [health, setHealth] = useState<ModelHealth>();
  const [classified, setClassified] = useState<ModelList["classified"]>({});
  const told = useTold();
  const testByokConfig = useAction(async () => {
    setHealth(undefined);
    setHealth(await siteApi.post<ModelHealth>("/user/byok/test", { id }));
  }, told);
  const readByokModels = useAction(async () => {
    const { classified, total, hint } = await siteApi.post<ModelList>("/user/byok/models", { id });
    setClassified(classified);
    return hint || `已读取 ${total} 个模型（按类型分类）`;
  }, told);
  const listed = Object.entries(classified).filter(([, names]) => names.length > 0);
  return (
    <article className="l-connection">
      <div>
        <b translate="no">{name || "我的API"}</b> <span translate="no">{model}</span>
        <small>{kinds.get(type) ?? "💬 文本"}</small>
        {health && <Health of={health} />}
        <p translate="no">
          {base_url} ｜ Key {api_key_masked}
        </p>
        {health && health.health !== "ok" && health.hint && <p className="l-wrong">⚠ {health.hint}</p>}
        <Outcome of={told} />
      </div>
      <div>
        <ActionButton className="text" action={testByokConfig} busy="检测中…">
          🔍 检测
        </ActionButton>
        <ActionButton className="text" action={readByokModels} busy="读取中…" disabled={testByokConfig.isBusy}>
          📚 读取模型
        </ActionButton>
        <TextButton disabled={isResting} onClick={onRemove}>
          删除
        </TextButton>
      </div>
      {listed.length > 0 && (
        <ul className="l-model-names">
          {listed.map(([kind, names]) => (
            <li key={kind}>
              ▸ {kinds.get(kind) ?? "🧠 向量"}: <span translate="no">{names.slice(0, MOST_NAMES).join("、")}</span>
              {names.length > MOST_NAMES && ` 等${names.length}个`}
            </li>
          ))}
        </ul>
      )}
    </article>
  );
}

const Health = ({ of: { health } }: { of: ModelHealth }) =>
  health === "ok" ? (
    <span className="of-status done">✓ 可用</span>
  ) : (
    <span className="of-status failed">✗ 检测失败</span>
  );

const empty = { name: "", type: "text", base_url: "", model: "" };

interface FormParts {
  written: Edits<typeof empty>;
  apiKey: string;
  onKey(key: string): void;
  saving: Action;
}

function NewConfiguration({ written: { fields, edit }, apiKey, onKey, saving }: FormParts) {
  const field = (name: keyof typeof empty) => ({
    value: fields[name],
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLSelectElement>) => edit({ [name]: target.value }),
  });
  return (
    <Form className="l-form" autoComplete="off" onSend={() => saving.run()}>
      <h3>➕ 添加一套配置</h3>
      <label className="ui-field">
        配置名称（备注）
        <input placeholder="如：DeepSeek 主力 / MiniMax 备份" {...field("name")} />
      </label>
      <label className="ui-field">
        类型（决定在哪个位置使用）
        <select {...field("type")}>
          <option value="text">💬 文本对话（游玩/聊天的「文本模型」）</option>
          <option value="image">🖼 图片生成（生图页的「生图模型」）</option>
          <option value="tts">🔊 语音合成（汐屿聊天的「语音模型」）</option>
        </select>
      </label>
      <label className="ui-field">
        接口地址（Base URL）
        <input placeholder="https://api.deepseek.com/v1" inputMode="url" spellCheck={false} {...field("base_url")} />
      </label>
      <label className="ui-field">
        API Key
        <input {...secretField} placeholder="sk-…" value={apiKey} onChange={({ target }) => onKey(target.value)} />
      </label>
      <label className="ui-field">
        模型名（Model）
        <input placeholder="deepseek-chat / MiniMax-M2.1 / Moonshot-v1-8k" spellCheck={false} {...field("model")} />
      </label>
      <Button type="submit" className="primary" disabled={saving.isBusy}>
        {saving.isBusy ? "正在保存…" : "保存并启用"}
      </Button>
      <Outcome of={saving} />
    </Form>
  );
}
