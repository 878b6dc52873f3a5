import { useEffect, useEffectEvent, useLayoutEffect, useState } from "react";
import { useNavigate } from "react-router";
import type { FreeReplies, SiteCharacter } from "../../contract/online";
import { useByokSelection } from "../controls/byok";
import { useKeyboardViewport } from "../controls/keyboard-viewport";
import { Button } from "../controls/pieces";
import { change, usePart } from "../controls/store";
import { useLoaded } from "../controls/use-loaded";
import { beginConversation } from "../conversation/conversations";
import { SideMask, UnfoldButton, useSide } from "../conversation/folding-side";
import { MemoryBoost } from "../conversation/memory-boost";
import { CostDialog, ViolationDialog } from "../conversation/message-dialogs";
import { MessageList } from "../conversation/message-list";
import { choosePlayModel, chosenModel, nothingTold, type Play } from "../conversation/play-state";
import { stopPlayReply } from "../conversation/play-turns";
import { agreesToSpeech, isSecurePage } from "../conversation/speech";
import { useVisit } from "../conversation/use-visit";
import { VoiceCostPanel } from "../conversation/voice-cost-panel";
import { listen } from "../requests/listen";
import { recall, remember } from "../requests/page-memory";
import { signInPath } from "../requests/return-path";
import { useSession } from "../requests/session";
import { siteApi } from "../requests/site-api";
import { worldStyleVars } from "../worlds/world-palette";
import { CallOverlay } from "./call-overlay";
import { CharacterFoot } from "./character-foot";
import { CharacterHead } from "./character-head";
import { CharacterSide } from "./character-side";
import { createTalkTools } from "./message-tools";
import { RefreshDialog } from "./refresh-dialog";
import { silence, unlockAudioPlayback } from "./reply-voice";
import { pathOfTalk, type Talk } from "./talk";
import { useVoices } from "./use-voices";
import { endCall, startCall } from "./voice-call";
import { speechFields, useSpeechPrice, useVoiceChoice } from "./voice-choice";
import "../conversation/conversation.css";

const SIDE = "bm_xiyu_side";
const MODELS = "bm_xiyu_models";

type OpenDialog = { kind: "memory"; conversation: string } | { kind: "cost" | "refresh"; message: string };

interface ChatParts {
  talk: Talk;
  characters: SiteCharacter[];
  onChoose(character: SiteCharacter): void;
}

/** A conversation with one character, beside everybody else whom one could talk with. */
export function CharacterChat({ talk, characters, onChoose }: ChatParts) {
  const { play, character } = talk;
  const { user } = useSession();
  const navigate = useNavigate();
  const ownText = useByokSelection("text");
  const ownVoice = useByokSelection("tts");
  const choice = useVoiceChoice();
  const side = useSide(SIDE);
  const [hasModels, setModels] = useState(() => recall(MODELS) === "1");
  const [isWhole, setWhole] = useWholeWindow();
  const [dialog, setDialog] = useState<OpenDialog | null>(null);

  const config = usePart(play, state => state.config);
  const openId = usePart(play, state => state.openId);
  const work = usePart(play, state => state.work);
  const fontSize = usePart(play, state => state.preferences.fontSize);
  const memoryBoost = usePart(play, state => state.memoryBoost);
  const violation = usePart(play, state => state.violation);
  const free = useLoaded(
    () => siteApi.get<FreeReplies>("/apps/free-chat-info", { app_id: character.id }),
    user ? character.id : null,
  );
  const lookAtFree = useEffectEvent(free.reload);
  // Each reply may have used one up.
  useEffect(() => (work ? () => void lookAtFree() : undefined), [work]);

  const speechPrice = useSpeechPrice();
  const speech = speechFields(choice, character, ownVoice.eff);
  const { voice, call } = useVoices(play, openId, speech, choice.isReading);
  const isCalling = usePart(call, state => state.isOn);
  const [tools] = useState(() => createTalkTools(voice, message => setDialog({ kind: "refresh", message })));
  useVisit(play);
  useLayoutEffect(() => {
    play.ownModel = ownText.eff;
  });
  // A model that isn't offered any more gives way to the one that speaks in its place.
  const model = usePart(play, state => (chosenModel(state) ?? state.models[0])?.model);
  useEffect(() => {
    if (config && model) choosePlayModel(play, model);
  }, [play, config, model]);
  useKeyboardViewport();

  const signIn = () => void navigate(signInPath(pathOfTalk(talk)));
  const onClose = () => setDialog(null);

  /** Whoever pays elsewhere or has every reply read aloud already isn't asked. */
  const agrees = async (answer: string) =>
    !!ownVoice.eff || choice.isReading || agreesToSpeech(answer, speechPrice?.(choice.model));

  async function startVoiceCall(): Promise<void> {
    if (!user) {
      signIn();
      return;
    }
    const isPossible = !!openId && isSecurePage();
    const reason = openId
      ? "语音通话需要 HTTPS：请使用本站 HTTPS 地址访问（http 页面浏览器禁止麦克风）。"
      : "请先选择角色并开始对话";
    change(play, { ...nothingTold, alert: isPossible ? "" : reason });
    if (!isPossible || !(await agrees("开始通话"))) return;
    silence(voice);
    void unlockAudioPlayback(voice);
    void startCall(call);
  }

  /** What was said and isn't answered yet comes back into the input. */
  function hangUp(): void {
    stopPlayReply(play);
    silence(voice);
    endCall(call);
  }

  return (
    <main
      id="l-main"
      className={`content l-story-shell l-auto-theme l-chatting${isWhole ? " immersive-mode" : ""}`}
      lang="zh-Hans"
      dir="ltr"
      data-message-actions="on"
      data-size={fontSize}
      style={worldStyleVars({ id: character.id, name: character.name })}
    >
      {side.isFolded && <UnfoldButton side={side} title="展开侧栏" />}
      {(!side.isFolded || side.isOpen) && (
        <CharacterSide
          talk={talk}
          characters={characters}
          onChoose={onChoose}
          isOpen={side.isOpen}
          onClose={() => side.open(false)}
          onFold={() => side.fold(true)}
          onBegin={() => (user ? beginConversation(play) : signIn())}
        />
      )}
      <SideMask side={side} />
      <section className="chat" key={character.id} inert={side.isOpen}>
        <CharacterHead
          talk={talk}
          hasModels={hasModels}
          ownText={ownText}
          ownVoice={ownVoice}
          isWhole={isWhole}
          voice={choice}
          speechPrice={speechPrice}
          isSideFolded={side.isFolded}
          onSide={() => side.open(!side.isOpen)}
          onUnfold={() => side.fold(false)}
          onModels={() => {
            remember(MODELS, hasModels ? "0" : "1");
            setModels(!hasModels);
          }}
          onReading={async () => {
            if (choice.isReading) silence(voice);
            if (await agrees("开启播报")) choice.setReading(!choice.isReading);
          }}
          onCall={startVoiceCall}
          onWhole={() => setWhole(!isWhole)}
        />
        <VoiceCostPanel price={speechPrice?.(choice.model)} byok={!!ownVoice.eff} />
        {config ? (
          <MessageList
            play={play}
            config={config}
            tools={tools}
            beginning={<Beginning play={play} />}
            hasTools
            onOpen={open => open.kind === "cost" && setDialog(open)}
          />
        ) : (
          <Waiting play={play} onRetry={() => onChoose(character)} />
        )}
        <CharacterFoot
          talk={talk}
          isGuest={!user}
          workflow={config?.workflow_billing}
          onMemory={() => setDialog({ kind: "memory", conversation: openId })}
        />
      </section>
      {isCalling && <CallOverlay call={call} play={play} character={character} onHangUp={hangUp} />}
      {dialog?.kind === "memory" && (
        <MemoryBoost
          conversation={dialog.conversation}
          onClose={onClose}
          memoryBoost={memoryBoost}
          setMemoryBoost={memoryBoost => change(play, { memoryBoost })}
        />
      )}
      {dialog?.kind === "cost" && <CostDialog play={play} onClose={onClose} message={dialog.message} />}
      {dialog?.kind === "refresh" && (
        <RefreshDialog play={play} onClose={onClose} message={dialog.message} free={free.value} />
      )}
      {violation && <ViolationDialog text={violation} onClose={() => change(play, { violation: "" })} />}
    </main>
  );
}

/** Whether the conversation has the window to itself, until Escape. */
function useWholeWindow(): [isWhole: boolean, setWhole: (isWhole: boolean) => void] {
  const [isWhole, setWhole] = useState(false);
  useEffect(() => {
    if (!isWhole) return;
    document.body.classList.add("immersive");
    const heed = ({ key, defaultPrevented }: KeyboardEvent) => {
      // It closes a dialog first.
      if (key === "Escape" && !defaultPrevented && !document.querySelector("dialog:modal")) setWhole(false);
    };
    const leave = listen({ keydown: heed }, document);
    return () => {
      document.body.classList.remove("immersive");
      leave();
    };
  }, [isWhole]);
  return [isWhole, setWhole];
}

/** Before the first word. */
function Beginning({ play }: { play: Play }) {
  const isEmpty = usePart(play, ({ messages, work }) => messages.length === 0 && !work);
  const isOpening = usePart(play, state => state.opening.state === "loading" || state.opening.state === "failed");
  if (!isEmpty || isOpening) return null;
  return (
    <div className="l-fresh">
      <i aria-hidden="true">🌐</i>
      <p>你好呀，我是你的虚拟伙伴～</p>
      <p>选个角色，再用顶部「文本模型」切换 MiniMax / DeepSeek，「语音模型 / 音色」决定我开口的声音。</p>
      <p>想打电话式聊天？点右上角「📞 语音通话」，按住说话松开发送。</p>
    </div>
  );
}

/** In place of the conversations until they have come. Why they haven't stands at the foot. */
function Waiting({ play, onRetry }: { play: Play; onRetry(): void }) {
  const hasFailed = usePart(play, state => !!state.alert);
  return (
    <div className="chat-body">
      {hasFailed ? (
        <div className="wr-empty">
          <Button onClick={onRetry}>重新打开</Button>
        </div>
      ) : (
        <p className="loading">加载中…</p>
      )}
    </div>
  );
}
