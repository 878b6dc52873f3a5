import { useRef } from "react";
import type { PlayConfig } from "../../contract/play";
import { askText, clearLine } from "../controls/ask";
import { change, usePart } from "../controls/store";
import { GuestPlayPrompt, ModelUsageNote } from "../conversation/chat-widgets";
import { DraftBox } from "../conversation/draft-box";
import { Instrument, Word } from "../conversation/foot-pieces";
import { exportCode, importCode } from "../conversation/play-edits";
import { pathOfTalk, type Talk } from "./talk";

interface FootParts {
  talk: Talk;
  isGuest: boolean;
  workflow?: PlayConfig["workflow_billing"];
  onMemory(): void;
}

/** What works on the whole conversation, and the draft. */
export function CharacterFoot({ talk, isGuest, workflow, onMemory }: FootParts) {
  const { play, character } = talk;
  const openId = usePart(play, state => state.openId);
  const memoryBoost = usePart(play, state => state.memoryBoost);
  /** One that couldn't be read stays, to be corrected. */
  const code = useRef({ text: "" }).current;

  async function bringIn(): Promise<void> {
    const pasted = await askText("粘贴存档键（导出的存档码）：", code);
    if (pasted?.trim() && (await importCode(play, pasted.trim()))) clearLine(code, pasted);
  }

  if (isGuest)
    return (
      <footer className="chat-foot">
        <GuestPlayPrompt title={character.name} returnTo={pathOfTalk(talk)} />
      </footer>
    );
  return (
    <footer className="chat-foot">
      <div className="l-foot-head">
        <ModelUsageNote workflow={workflow} voice />
      </div>
      <div className="l-instruments">
        <Instrument
          title="记忆增强：记忆总结 + 记忆世界（可开关、可手动修改）"
          isOn={memoryBoost}
          disabled={!openId}
          onClick={onMemory}
        >
          🧠 记忆增强
        </Instrument>
        <Instrument onClick={() => change(play, { landing: { at: "end" } })}>↓ 回到底部</Instrument>
        <Instrument title="导出本会话存档键" disabled={!openId} onClick={() => void exportCode(play)}>
          💾 导出
        </Instrument>
        <Instrument title="导入存档键" disabled={!openId} onClick={() => void bringIn()}>
          📂 导入
        </Instrument>
      </div>
      <Word play={play} />
      <DraftBox play={play} />
    </footer>
  );
}
