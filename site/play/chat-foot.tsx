import { useLocation } from "react-router";
import type { ExportedNovel, NovelRequest } from "../../contract/novel";
import type { PlayConfig, WorldApp } from "../../contract/play";
import { openNovel } from "../../kit/novel-editor";
import { byOwnModel } from "../controls/byok";
import { download } from "../controls/download";
import { TextButton } from "../controls/pieces";
import { change, usePart } from "../controls/store";
import { GuestPlayPrompt, ModelUsageNote } from "../conversation/chat-widgets";
import { DraftBox, goOnWith } from "../conversation/draft-box";
import { Instrument, Word } from "../conversation/foot-pieces";
import { chosenModel, nothingTold, type Play } from "../conversation/play-state";
import { sendTurn } from "../conversation/play-turns";
import { pathOf } from "../requests/return-path";
import { describeRequestError, siteApi } from "../requests/site-api";
import type { ReaderPreferences } from "./reader-settings";

interface ToolParts {
  play: Play;
  reader: ReaderPreferences;
  config: PlayConfig;
  onMemory(): void;
}

interface FootParts extends ToolParts {
  world: WorldApp;
  /** The reader's own model writes. */
  hasOwnModel: boolean;
}

/** What works on the whole conversation, and the draft. */
export function ChatFoot({ play, world, reader, config, hasOwnModel, onMemory }: FootParts) {
  const location = useLocation();
  const { isPreview } = play.place;
  const { toolbar } = reader.value;
  if (play.isGuest)
    return (
      <footer className="chat-foot">
        <GuestPlayPrompt title={world.name} returnTo={pathOf(location)} />
      </footer>
    );
  return (
    <footer className="chat-foot">
      <div className="l-foot-head">
        <ModelUsageNote workflow={config.workflow_billing} />
        {!isPreview && (
          <TextButton
            aria-expanded={toolbar}
            aria-controls="reader-tools"
            onClick={() => reader.change({ toolbar: !toolbar })}
          >
            {toolbar ? "收起工具栏" : "展开工具栏"}
          </TextButton>
        )}
      </div>
      {!isPreview && <Toolbar play={play} reader={reader} config={config} onMemory={onMemory} />}
      <Word play={play} />
      <DraftBox play={play} />
      {!hasOwnModel && <InputCost play={play} />}
    </footer>
  );
}

/** Where the models have prices: about what the typed words alone will cost. */
function InputCost({ play }: { play: Play }) {
  const price = usePart(play, state => chosenModel(state)?.price);
  const { length } = usePart(play, state => state.draft.trim());
  if (typeof price !== "number") return null;
  const cost = length && Math.max(1, Math.round(((length * 2) / 1000) * price));
  return <p className="cost-hint">输入粗估 {cost}pt（不含上下文、回复及额外步骤，非整轮报价）</p>;
}

/** Others have buttons of their own. */
const OWN_PLACES = ["存档", "读档", "更多", "mod"];

function Toolbar({ play, reader, config, onMemory }: ToolParts) {
  const openId = usePart(play, state => state.openId);
  const isBusy = usePart(play, state => !!state.work);
  const memoryBoost = usePart(play, state => state.memoryBoost);
  const { toolbar, streaming, messageActions, commands } = reader.value;
  const own = config.quick_commands.filter(
    ({ command = "" }) => command.trim() && !OWN_PLACES.includes(command.trim().toLowerCase()),
  );

  function showNovel(): void {
    change(play, nothingTold);
    const request: NovelRequest = async data => {
      const answer = await siteApi.post<Partial<ExportedNovel>>("/conversations/novel", {
        ...data,
        // Only this asks a model, and a manuscript is kept whether or not there still is one.
        ...(data.action === "polish" && byOwnModel(play.ownModel)),
        conversation_id: openId,
        expected_app_id: play.place.id,
      });
      if (answer.file) download(answer.file.name, new Blob([answer.file.text]));
      return play.ownModel ? { ...answer, price: undefined } : answer;
    };
    openNovel("", request).catch(error => change(play, { alert: describeRequestError(error) }));
  }

  return (
    <div id="reader-tools" role="group" aria-label="游玩工具" hidden={!toolbar}>
      <div className="l-instruments">
        <Instrument
          title="查看本次轮回的自动总结与人物关系网"
          isOn={memoryBoost || !!config.memory_enabled}
          disabled={!openId}
          onClick={onMemory}
        >
          记忆强化
        </Instrument>
        <Instrument
          title={streaming ? "逐段显示回复，点击改为整段显示" : "完成后整段显示回复，点击改为逐段显示"}
          isOn={streaming}
          disabled={isBusy}
          onClick={() => reader.change({ streaming: !streaming })}
        >
          {streaming ? "流式" : "非流式"}
        </Instrument>
        <Instrument title="回到底部" onClick={() => change(play, { landing: { at: "end" } })}>
          ↓ 回到底部
        </Instrument>
        <Instrument
          title="切换每条消息下方的操作按钮"
          isOn={!messageActions}
          onClick={() => reader.change({ messageActions: !messageActions })}
        >
          {messageActions ? "隐藏按钮" : "显示按钮"}
        </Instrument>
        <Instrument disabled={!openId || isBusy} onClick={showNovel}>
          整理成小说
        </Instrument>
      </div>
      {own.length + commands.length > 0 && (
        <div className="wr-suggest l-commands" translate="no">
          {own.map(({ command, content = "" }) => (
            <button
              type="button"
              key={command}
              title={`指令：${command}`}
              disabled={!openId || isBusy}
              onClick={() => void sendTurn(play, content)}
            >
              {command}
            </button>
          ))}
          {commands.map(({ id, name, text }) => (
            <button
              type="button"
              key={id}
              className="l-blank"
              title={`填入草稿：${text}`}
              disabled={!openId}
              onClick={() => goOnWith(play, text)}
            >
              {name}
            </button>
          ))}
        </div>
      )}
    </div>
  );
}
