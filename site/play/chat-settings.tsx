import { type ReactNode, useState } from "react";
import type { PlayConfig, WorldApp } from "../../contract/play";
import { LONGEST_READER_CSS } from "../../contract/reader-settings";
import { ActionButton } from "../controls/action-button";
import { ask } from "../controls/ask";
import { copy } from "../controls/copy";
import { Dialog } from "../controls/dialog";
import { Button, Choices, TextButton, Tick } from "../controls/pieces";
import { change, usePart } from "../controls/store";
import type { Edits } from "../controls/use-edits";
import {
  exportCode,
  exportTranscript,
  importTranscript,
  openCode,
  previewTranscript,
} from "../conversation/play-edits";
import { nothingTold, type Play, setPreferences } from "../conversation/play-state";
import { useHost } from "../requests/host";
import { CommandSettings, VisualSettings } from "./reader-appearance";
import type { ReaderPreferences } from "./reader-settings";
import { Export, Import } from "./transcript-files";

interface SettingsParts {
  play: Play;
  world: WorldApp;
  config: PlayConfig;
  reader: ReaderPreferences;
  section: Section;
  onSection(section: Section): void;
  /** The reader's own style sheet as it is being written. */
  style: Edits<{ css: string }>;
  /** A save code that is still to be read. */
  code: [text: string, write: (text: string) => void];
  /** What can be done with each message is shown under it. */
  hasTools: boolean;
  onTools(hasTools: boolean): void;
  onClose(): void;
}

export type Section = "memory" | "params" | "custom" | "page" | "export" | "import" | "share";

interface SectionEntry {
  name: Section;
  label: string;
  inPreview?: boolean;
  /** Needs no conversation. */
  forGuests?: boolean;
  /** Only what has an address that others can open. */
  isOnline?: boolean;
  Page(parts: SettingsParts): ReactNode;
}

const sections: SectionEntry[] = [
  { name: "memory", label: "记忆设定", Page: MemoryPage },
  { name: "params", label: "模型参数", inPreview: true, Page: ParamsPage },
  { name: "custom", label: "自定义配置", inPreview: true, forGuests: true, Page: StylePage },
  { name: "page", label: "页面设置", inPreview: true, forGuests: true, Page: PagePage },
  { name: "export", label: "导出记录", Page: ExportPage },
  { name: "import", label: "导入聊天记录", Page: ImportPage },
  { name: "share", label: "分享作品", forGuests: true, isOnline: true, Page: SharePage },
];

/** What is set for the conversation, for this work and for this window. */
export function ChatSettings(parts: SettingsParts) {
  const { play, section, onSection, onClose } = parts;
  const { application } = useHost();
  const offered = sections.filter(
    ({ inPreview, forGuests, isOnline }) =>
      (inPreview || !play.place.isPreview) && (forGuests || !play.isGuest) && !(isOnline && application),
  );
  const current = offered.find(({ name }) => name === section) ?? offered[0];
  return (
    <Dialog title="⚙ 聊天设置" className="l-settings l-chat-settings" closeLabel="" onClose={onClose}>
      <div className="dlg-body">
        <nav className="s-tabs">
          <button type="button" className="l-close" onClick={onClose}>
            关闭设置
          </button>
          {offered.map(({ name, label }) => (
            <button
              type="button"
              key={name}
              aria-current={name === current?.name ? "page" : undefined}
              onClick={() => onSection(name)}
            >
              {label}
            </button>
          ))}
        </nav>
        <div className="s-page">{current && <current.Page {...parts} />}</div>
      </div>
    </Dialog>
  );
}

const DEFAULT_ROUNDS = 6;

function MemoryPage({ play, config }: SettingsParts) {
  const rounds = usePart(play, state => state.memoryRounds);
  const boost = usePart(play, state => state.memoryBoost);
  const own = config.memory_limit || DEFAULT_ROUNDS;
  return (
    <>
      <h3>记忆设定</h3>
      <label className="ui-field">
        记忆轮数（每轮=一次问答；0 表示跟随作品默认 {own} 轮）
        <span className="l-range">
          <input
            type="range"
            min={0}
            max={20}
            step={1}
            value={rounds}
            onChange={event => change(play, { memoryRounds: Number(event.target.value) })}
          />
        </span>
      </label>
      <p className="s-note">当前：{rounds ? `${rounds} 轮` : `跟随作品默认（${own} 轮）`}</p>
      <Tick isOn={boost} onChange={memoryBoost => change(play, { memoryBoost })}>
        临时增加 4 轮上下文
      </Tick>
      <p className="s-note">
        本作品{config.ai_summary_enabled ? "已开启" : "未开启"} AI
        记忆总结（聊天增强）——长对话时自动压缩历史，由作者在创作端设置。
      </p>
    </>
  );
}

const params = [
  { key: "temperature", label: "温度（0-2）", min: 0, max: 2, step: 0.1 },
  { key: "top_p", label: "Top P（0-1）", min: 0, max: 1, step: 0.05 },
  { key: "top_k", label: "Top K（部分国内供应商）", min: 0, max: 100, step: 1 },
  { key: "max_tokens", label: "最大输出 tokens", min: 1, max: 8192, step: 1 },
  { key: "presence_penalty", label: "话题新鲜度（-2~2）", min: -2, max: 2, step: 0.1 },
  { key: "frequency_penalty", label: "重复惩罚（-2~2）", min: -2, max: 2, step: 0.1 },
  { key: "context", label: "上下文窗口", min: 1024, max: 128_000, step: 512 },
];

function ParamsPage({ play, onClose }: SettingsParts) {
  const chosen = usePart(play, state => state.params);
  /** The fields hold what was typed, so each time others take their place. */
  const [resets, setResets] = useState(0);
  function set(key: string, text: string): void {
    const { [key]: _, ...others } = chosen;
    change(play, {
      params: text.trim() && Number.isFinite(Number(text)) ? { ...others, [key]: Number(text) } : others,
    });
  }
  return (
    <>
      <h3>模型参数（本次对话生效，覆盖作品默认）</h3>
      <div className="s-grid" key={resets}>
        {params.map(({ key, label, ...range }) => (
          <label className="ui-field" key={key}>
            {label}
            {chosen[key] === undefined ? "（默认）" : `：${chosen[key]}`}
            <input
              type="number"
              placeholder="默认"
              {...range}
              defaultValue={chosen[key]}
              onChange={event => set(key, event.target.value)}
            />
          </label>
        ))}
      </div>
      <p className="s-note">有些接口由服务方固定参数。只有兼容 OpenAI 格式的接口会采用这里的数值。</p>
      <div className="ui-actions">
        <Button
          className="primary"
          onClick={() => {
            change(play, { ...nothingTold, info: "模型参数已应用于本次对话" });
            onClose();
          }}
        >
          应用并关闭
        </Button>
        <TextButton
          onClick={() => {
            change(play, { params: {} });
            setResets(resets + 1);
          }}
        >
          恢复默认
        </TextButton>
      </div>
    </>
  );
}

function StylePage({ play, reader, style, onClose }: SettingsParts) {
  const { css } = style.fields;

  async function save(): Promise<void> {
    change(play, nothingTold);
    reader.change({ css });
    onClose();
    try {
      await reader.whenKept();
      style.drop({ css });
      change(play, { info: "个人 CSS 已保存并生效" });
    } catch (error) {
      change(play, { alert: (error as Error).message });
    }
  }

  async function clear(): Promise<void> {
    if (css.trim() && !(await ask("清除为这部作品写的个人 CSS？", "清除"))) return;
    reader.change({ css: "" });
    style.drop({ css });
  }

  return (
    <>
      <h3>自定义配置（个人 CSS，仅本作品、仅本设备生效）</h3>
      <textarea
        rows={8}
        maxLength={LONGEST_READER_CSS}
        spellCheck={false}
        aria-label="个人 CSS"
        placeholder="/* 例如：.msg.bot .bubble { border: 1px solid #c9a84c; } */"
        value={css}
        onChange={event => style.edit({ css: event.target.value })}
      />
      <div className="ui-actions">
        <Button className="primary" onClick={() => void save()}>
          保存并应用
        </Button>
        <TextButton onClick={() => void clear()}>清除</TextButton>
      </div>
    </>
  );
}

const sizes = ["Ⅰ", "Ⅱ", "Ⅲ", "Ⅳ", "Ⅴ"];

function PagePage({ play, reader, hasTools, onTools }: SettingsParts) {
  const { fontSize, autoScroll, autoCopy } = usePart(play, state => state.preferences);
  return (
    <>
      <h3 className="ui-hidden">页面设置</h3>
      <div className="s-grid">
        <VisualSettings reader={reader} />
        <div>
          <Tick isOn={reader.value.streaming} onChange={streaming => reader.change({ streaming })}>
            流式输出（关闭后整段返回）
          </Tick>
          <Tick isOn={autoScroll} onChange={autoScroll => void setPreferences(play, { autoScroll })}>
            新消息自动滚动到底部（默认关闭）
          </Tick>
          <Tick isOn={autoCopy} onChange={autoCopy => void setPreferences(play, { autoCopy })}>
            发送消息后自动复制到剪贴板
          </Tick>
          <Tick isOn={!hasTools} onChange={isHidden => onTools(!isHidden)}>
            隐藏消息操作按钮
          </Tick>
        </div>
      </div>
      <section className="l-size">
        <h3>聊天字体大小</h3>
        <div role="group" aria-label="聊天字体大小">
          <Choices
            of={sizes.map((sign, index) => [index + 1, sign])}
            chosen={fontSize}
            onChoose={fontSize => void setPreferences(play, { fontSize })}
          />
        </div>
      </section>
      {!play.place.isPreview && <CommandSettings reader={reader} book={play.place.id} />}
    </>
  );
}

function ExportPage({ play, onClose }: SettingsParts) {
  const openId = usePart(play, state => state.openId);
  return (
    <>
      <h3 className="ui-hidden">导出记录</h3>
      <Export getText={() => exportTranscript(play)} disabled={!openId} />
      <section>
        <p>把当前会话的完整记录导出为「存档码」，在其他设备/浏览器粘贴即可恢复。</p>
        <div className="ui-actions">
          <Button
            disabled={!openId}
            onClick={() => {
              onClose();
              void exportCode(play);
            }}
          >
            生成并复制存档码
          </Button>
        </div>
      </section>
    </>
  );
}

function ImportPage({ play, code: [code, setCode], onClose }: SettingsParts) {
  const { application } = useHost();
  async function read(): Promise<void> {
    if (!(await openCode(play, code.trim()))) return;
    setCode("");
    onClose();
  }
  return (
    <>
      <h3 className="ui-hidden">导入聊天记录</h3>
      <Import
        keptAs={`transcript for ${play.place.id}`}
        preview={text => previewTranscript(play, text)}
        create={async data => {
          const isOpen = await importTranscript(play, data);
          if (isOpen) onClose();
          return isOpen;
        }}
      />
      <section>
        <label className="ui-field">
          粘贴之前导出的「存档码」，恢复整个会话{!application && "（消息、消耗记录随账号保存）"}。
          <textarea
            rows={4}
            spellCheck={false}
            placeholder="粘贴存档码…"
            value={code}
            onChange={event => setCode(event.target.value)}
          />
        </label>
        <div className="ui-actions">
          <ActionButton action={read} disabled={!code.trim()} busy="正在导入…">
            导入
          </ActionButton>
        </div>
      </section>
    </>
  );
}

function SharePage({ play, world }: SettingsParts) {
  const address = `${location.origin}/play/${encodeURIComponent(play.place.id)}`;
  const [word, setWord] = useState("");
  return (
    <>
      <h3>分享作品</h3>
      <label className="ui-field">
        把作品链接发给好友，对方打开即可直接游玩。
        <input readOnly dir="ltr" value={address} onFocus={({ target }) => target.select()} />
      </label>
      <div className="ui-actions">
        <Button
          onClick={() =>
            copy(address).then(
              () => setWord("链接已复制"),
              (error: Error) => setWord(error.message),
            )
          }
        >
          复制链接
        </Button>
        {"share" in navigator && (
          <TextButton
            // Whoever closes the system's own dialog has changed their mind.
            onClick={() => void navigator.share({ title: world.name, url: address }).catch(() => {})}
          >
            系统分享
          </TextButton>
        )}
        <span role="status">{word}</span>
      </div>
    </>
  );
}
