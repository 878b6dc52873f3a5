import { useState } from "react";
import { flushSync } from "react-dom";
import type { MemoryView } from "../../contract/play";
import { Dialog } from "../controls/dialog";
import { Button, TextButton, Tick } from "../controls/pieces";
import { useAction } from "../controls/use-action";
import { findMessage, goToMessage } from "../conversation/find-message";
import { useMemory } from "../conversation/use-memory";
import { useHost } from "../requests/host";
import { GuestInvitation } from "./guest-invitation";
import { everybody, NetworkView } from "./network-view";
import "./story-memory.css";

interface Props {
  /** Id of the conversation. Another one needs a new dialog. */
  conversation: string;
  /** Brings a message of the conversation onto the page, which shows only the latest ones at first. */
  reach(messageId: string): Promise<unknown>;
  /** What was saved; whether anything is remembered at all follows from it. */
  onSaved(memory: MemoryView): void;
  onClose(): void;
}

const REFRESH_MS = 2200;

/** What the story remembers: a summary that the reader can correct, and who has to do with whom. */
export function Memory({ conversation, reach, onSaved, onClose }: Props) {
  const { application } = useHost();
  const [tab, setTab] = useState<"summary" | "people">("summary");
  const [view, setView] = useState(everybody);
  const { memory, isEdited, leave, change, saving, reading, told, notice, failure } = useMemory(
    conversation,
    memory => {
      onSaved(memory);
      return "已保存到本次轮回";
    },
    {
      part: tab,
      everyMs: ({ graphPending }) => (tab === "people" && graphPending ? REFRESH_MS : undefined),
      shows: ({ id }) => id === conversation,
    },
  );
  const revealing = useAction(reveal, told);

  async function reveal(messageId: string): Promise<void> {
    await reach(messageId).catch(() => {});
    const message = await findMessage(messageId);
    if (!message) throw new Error("这条消息当前无法定位，可在事件中阅读保存的原文。");
    await leave(() => {
      // Behind an open dialog nothing can have the focus.
      flushSync(onClose);
      goToMessage(message);
      message.classList.add("l-focus-source");
      setTimeout(() => message.classList.remove("l-focus-source"), 2200);
    });
  }

  const isSummary = tab === "summary";
  const switchName = isSummary ? "summary_on" : "world_on";
  return (
    <Dialog title="记忆强化" className="l-settings l-memory" isUnsaved={isEdited} onClose={() => void leave(onClose)}>
      <div className="dlg-body">
        <div className="wr-tabs" role="group" aria-label="记忆类型">
          <button type="button" aria-pressed={isSummary} onClick={() => setTab("summary")}>
            自动总结
          </button>
          <button type="button" aria-pressed={!isSummary} onClick={() => setTab("people")}>
            人物关系网
          </button>
        </div>
        {memory && (
          <Tick
            isOn={!!memory[switchName]}
            isResting={saving.isBusy}
            onChange={isOn => change({ [switchName]: isOn ? 1 : 0 })}
          >
            {isSummary ? "启用自动总结" : "自动记录人物关系"}
          </Tick>
        )}
        <div className="l-memory-page">
          {failure && (
            <p role="alert">
              {failure}
              <TextButton disabled={reading.isBusy} onClick={() => void reading.run()}>
                重新读取
              </TextButton>
            </p>
          )}
          {!memory && !failure && <p className="l-muted">正在读取本次轮回…</p>}
          {memory && isSummary && (
            <div className="l-memory-text">
              <p className="l-muted">每轮结束后记录剧情进展，可在这里校正。</p>
              <textarea
                className="l-writing"
                rows={8}
                maxLength={8000}
                aria-label="本轮回的自动总结"
                translate="no"
                value={memory.summary}
                disabled={saving.isBusy}
                onChange={event => change({ summary: event.target.value })}
              />
              <TextButton disabled={saving.isBusy || !memory.summary} onClick={() => change({ summary: "" })}>
                清空总结
              </TextButton>
            </div>
          )}
          {memory && !isSummary && (
            <>
              {application && <GuestInvitation conversation={conversation} />}
              {memory.graphPending && (
                <p className="l-muted" role="status">
                  正在从新剧情整理人物关系…
                </p>
              )}
              <NetworkView graph={memory.graph} view={view} onView={setView} onReveal={id => void revealing.run(id)} />
            </>
          )}
        </div>
      </div>
      <footer>
        <span className="l-muted" role="status">
          {notice}
        </span>
        <Button className="primary" disabled={saving.isBusy || !memory} onClick={() => void saving.run()}>
          {saving.isBusy ? "保存中…" : "保存确认"}
        </Button>
      </footer>
    </Dialog>
  );
}
