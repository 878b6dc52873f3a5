import { type KeyboardEvent, useEffect, useState } from "react";
import type { SiteCharacter } from "../../contract/online";
import { DialogBox } from "../controls/dialog";
import { Button } from "../controls/pieces";
import { usePart } from "../controls/store";
import { Word } from "../conversation/foot-pieces";
import type { Play } from "../conversation/play-state";
import { Face } from "./face";
import { type CallPhase, formatCallClock, releaseHoldToTalk, startHoldToTalk, type VoiceCall } from "./voice-call";
import "./call-overlay.css";

interface CallParts {
  call: VoiceCall;
  play: Play;
  character: SiteCharacter;
  onHangUp(): void;
}

const phaseTexts: Record<CallPhase, string> = {
  idle: "",
  listening: "🎙️ 聆听中 · 直接说话即可（自动识别）",
  recording: "🗣️ 正在听你说话…",
  thinking: "💭 识别中/思考中…",
  speaking: "🔊 正在说话…",
  paused: "⏸ 麦克风不可用（可点下方按钮手动说话）",
};

/** Somebody on the telephone, like a moon over the sea. */
export function CallOverlay({ call, play, character, onHangUp }: CallParts) {
  const { name, char_avatar } = character;
  const phase = usePart(call, state => state.phase);
  const said = usePart(call, state => state.said);
  const heard = usePart(call, state => state.heard);
  const isClosed = phase === "thinking" || phase === "speaking";
  const hold = () => void startHoldToTalk(call);
  const release = () => releaseHoldToTalk(call);
  const byKey = (act: () => void) => (event: KeyboardEvent) => {
    if (event.key !== " " && event.key !== "Enter") return;
    event.preventDefault();
    if (!event.repeat) act();
  };
  return (
    <DialogBox className={`l-call ${phase}`} aria-label="语音通话" staysOpen onClose={onHangUp}>
      <div className="l-moon">
        <Face avatar={char_avatar} />
      </div>
      <h2 translate="no">{name}</h2>
      <p role="status">{phaseTexts[phase]}</p>
      <Clock />
      <div className="l-call-said" translate="no">
        {said && (
          <p className="wr-hand">
            <span>你：</span>
            {said}
          </p>
        )}
        {heard && (
          <p className="l-heard">
            <span>{name}：</span>
            {heard}
          </p>
        )}
      </div>
      <Word play={play} />
      <footer>
        <Button
          className="l-hold"
          title="备选：按住说话松开发送（自动对讲不灵敏时使用）"
          // Closed, it would lose the focus to the button beside it, and the next press would hang up.
          aria-disabled={isClosed}
          onPointerDown={hold}
          onPointerUp={release}
          onPointerLeave={release}
          onPointerCancel={release}
          onKeyDown={byKey(hold)}
          onKeyUp={byKey(release)}
          onBlur={release}
          onContextMenu={event => event.preventDefault()}
        >
          {phase === "recording" ? "🔴 松开发送" : "🎙 按住说话"}
        </Button>
        <Button className="danger" title="挂断" aria-label="挂断" onClick={onHangUp}>
          📵
        </Button>
      </footer>
    </DialogBox>
  );
}

function Clock() {
  const [seconds, setSeconds] = useState(0);
  useEffect(() => {
    const start = Date.now();
    const timer = setInterval(() => setSeconds(Math.floor((Date.now() - start) / 1000)), 1000);
    return () => clearInterval(timer);
  }, []);
  return <time>{formatCallClock(seconds)}</time>;
}
