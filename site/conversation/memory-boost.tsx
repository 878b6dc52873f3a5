import type { CSSProperties } from "react";
import { Dialog } from "../controls/dialog";
import { Failure } from "../controls/outcome";
import { Button, TextButton, Tick } from "../controls/pieces";
import { useMemory } from "./use-memory";

interface Props {
  /** Another one may open behind the dialog. */
  conversation: string;
  onClose(): void;
  /** More of the conversation goes along with each message. The page keeps this. */
  memoryBoost: boolean;
  setMemoryBoost(isOn: boolean): void;
}

/** What a character remembers of a conversation, as two texts that the reader can correct. */
export function MemoryBoost({ conversation, onClose, memoryBoost, setMemoryBoost }: Props) {
  const { memory, isEdited, leave, change, saving, reading, notice, failure } = useMemory(
    conversation,
    () => "已保存 ✓ 记忆会在 AI 后续回复前自动参考",
  );

  const switches = { isResting: saving.isBusy };
  const text = (name: "summary" | "world", rows: number, placeholder: string, label: string) => (
    <textarea
      className="ui-sheet book"
      style={{ "--rows": rows } as CSSProperties}
      aria-label={label}
      placeholder={placeholder}
      translate="no"
      value={memory?.[name] ?? ""}
      disabled={!memory || saving.isBusy}
      onChange={({ target }) => change({ [name]: target.value })}
    />
  );
  return (
    <Dialog title="🧠 记忆增强" isUnsaved={isEdited} onClose={() => void leave(onClose)}>
      <div className="dlg-body">
        <p className="l-muted">开启后 AI 每次回复前都会先查看记忆内容；每轮对话结束后自动更新。</p>
        <Tick {...switches} isOn={!!memory?.summary_on} onChange={isOn => change({ summary_on: isOn ? 1 : 0 })}>
          📝 记忆总结 <small>（每轮一条，按序号 1. 2. 3. 累积；时间/地点/人物/事件概括，可手动修改）</small>
        </Tick>
        {text("summary", 8, "每轮对话后自动追加一条带序号的总结，可手动修改。", "记忆总结")}
        <Tick {...switches} isOn={!!memory?.world_on} onChange={isOn => change({ world_on: isOn ? 1 : 0 })}>
          🗺 记忆世界 <small>（开局生成人物关系网，每轮随印象衍生：关系/结识时间/事件时间线）</small>
        </Tick>
        {text("world", 9, "人物关系网：人物、关系、什么时间结识、发生过什么事情。可手动修改。", "记忆世界")}
        <Tick isOn={memoryBoost} onChange={setMemoryBoost}>
          🧠 临时扩大记忆轮数（多带 4 轮历史上下文）
        </Tick>
        {failure && (
          <Failure text={failure}>
            <TextButton disabled={reading.isBusy} onClick={() => void reading.run()}>
              重新读取
            </TextButton>
          </Failure>
        )}
      </div>
      <footer>
        <span role="status">{notice}</span>
        <Button className="primary" disabled={!memory || saving.isBusy} onClick={() => void saving.run()}>
          {saving.isBusy ? "保存中…" : "💾 保存"}
        </Button>
      </footer>
    </Dialog>
  );
}
