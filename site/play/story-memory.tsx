import { useEffect, useEffectEvent, useState } from "react";
import { flushSync } from "react-dom";
import type { MemoryAnswer, MemoryEdit, MemoryView } from "../../contract/play";
import { ask } from "../controls/ask";
import { Dialog } from "../controls/dialog";
import { Tick } from "../controls/tick";
import { findMessage, goToMessage } from "../conversation/find-message";
import { useHost } from "../requests/host";
import { siteApi } from "../requests/site-api";
import { GuestInvitation } from "./guest-invitation";
import { NetworkView } from "./network-view";
import "./story-memory.css";

interface Props {
  /** Id of the open conversation. Another one needs a new dialog. */
  conversation: string;
  /** Brings a message of the conversation onto the page, which shows only the latest ones at first. */
  reach(messageId: string): Promise<unknown>;
  /** What was saved; whether anything is remembered at all follows from it. */
  onSaved(memory: MemoryView): void;
  onClose(): void;
}

const REFRESH_MS = 2200;
const PATH = "/conversations/memory";

/** What the story remembers: a summary that the reader can correct, and who has to do with whom. */
export function Memory({ conversation, reach, onSaved, onClose }: Props) {
  const { application } = useHost();
  const [memory, setMemory] = useState<MemoryView | null>(null);
  const [tab, setTab] = useState<"summary" | "people">("summary");
  const [status, setStatus] = useState("");
  const [failure, setFailure] = useState("");
  const [isSaving, setSaving] = useState(false);
  const [isEdited, setEdited] = useState(false);

  const read = () => siteApi.get<MemoryAnswer>(PATH, { conversation_id: conversation });

  async function load(): Promise<void> {
    setFailure("");
    try {
      setMemory((await read()).memory);
      setEdited(false);
    } catch (error) {
      setFailure((error as Error).message);
    }
  }
  const loadFirst = useEffectEvent(load);
  useEffect(() => void loadFirst(), []);

  /** Only the people: what the reader is writing stays. */
  const refresh = useEffectEvent(async (isShown: () => boolean): Promise<boolean> => {
    try {
      const { graph, graphPending } = (await read()).memory;
      if (!isShown()) return false;
      setMemory(memory => memory && { ...memory, graph, graphPending });
      return graphPending;
    } catch (error) {
      if (isShown()) setFailure((error as Error).message);
      return false;
    }
  });
  useEffect(() => {
    if (tab !== "people") return;
    let isShown = true;
    let timer: ReturnType<typeof setTimeout>;
    async function follow(): Promise<void> {
      if (await refresh(() => isShown)) timer = setTimeout(follow, REFRESH_MS);
    }
    void follow();
    return () => {
      isShown = false;
      clearTimeout(timer);
    };
  }, [tab]);

  function edit(fields: Partial<MemoryView>): void {
    setMemory(memory => memory && { ...memory, ...fields });
    setEdited(true);
    setStatus("");
    setFailure("");
  }

  async function save({ summary, summary_on, world_on, revision }: MemoryView): Promise<void> {
    setSaving(true);
    setFailure("");
    try {
      const body: MemoryEdit = {
        conversation_id: conversation,
        summary,
        summary_on,
        world_on,
        expected_revision: revision,
      };
      const answer = await siteApi.post<MemoryAnswer>(PATH, body);
      setMemory(answer.memory);
      setEdited(false);
      setStatus("已保存到本次轮回");
      onSaved(answer.memory);
    } catch (error) {
      setFailure((error as Error).message);
    }
    setSaving(false);
  }

  async function close(): Promise<void> {
    if (!isEdited || (await ask("对记忆的修改还没有保存。", "不保存并关闭"))) onClose();
  }

  async function reveal(messageId: string): Promise<void> {
    await reach(messageId).catch(() => {});
    const message = await findMessage(messageId);
    if (!message) return setFailure("这条消息当前无法定位，可在事件中阅读保存的原文。");
    // Behind an open dialog nothing can have the focus.
    flushSync(onClose);
    goToMessage(message);
    message.classList.add("l-focus-source");
    setTimeout(() => message.classList.remove("l-focus-source"), 2200);
  }

  const show = (next: typeof tab) => {
    setTab(next);
    setStatus("");
  };
  const isSummary = tab === "summary";
  const switchName = isSummary ? "summary_on" : "world_on";
  return (
    <Dialog title="记忆强化" className="l-settings l-memory" isUnsaved={isEdited} onClose={() => void close()}>
      <div className="dlg-body">
        <div className="wr-tabs" role="group" aria-label="记忆类型">
          <button type="button" aria-pressed={isSummary} onClick={() => show("summary")}>
            自动总结
          </button>
          <button type="button" aria-pressed={!isSummary} onClick={() => show("people")}>
            人物关系网
          </button>
        </div>
        {memory && (
          <Tick
            isOn={!!memory[switchName]}
            isResting={isSaving}
            onChange={isOn => edit({ [switchName]: isOn ? 1 : 0 })}
          >
            {isSummary ? "启用自动总结" : "自动记录人物关系"}
          </Tick>
        )}
        <div className="l-memory-page">
          {failure && (
            <p role="alert">
              {failure}
              <button type="button" className="wr-btn text" onClick={() => void load()}>
                重新读取
              </button>
            </p>
          )}
          {!memory && !failure && <p className="l-muted">正在读取本次轮回…</p>}
          {memory && isSummary && (
            <div className="l-summary">
              <p className="l-muted">每轮结束后记录剧情进展，可在这里校正。</p>
              <textarea
                className="l-writing"
                rows={8}
                maxLength={8000}
                aria-label="本轮回的自动总结"
                translate="no"
                value={memory.summary}
                disabled={isSaving}
                onChange={event => edit({ summary: event.target.value })}
              />
              <button
                type="button"
                className="wr-btn text"
                disabled={isSaving || !memory.summary}
                onClick={() => edit({ summary: "" })}
              >
                清空总结
              </button>
            </div>
          )}
          {memory && !isSummary && (
            <NetworkView graph={memory.graph} isPending={memory.graphPending} onReveal={id => void reveal(id)}>
              {application && <GuestInvitation conversation={conversation} />}
            </NetworkView>
          )}
        </div>
      </div>
      <footer>
        <span role="status">{status}</span>
        <button
          type="button"
          className="wr-btn primary"
          disabled={isSaving || !memory}
          onClick={() => memory && void save(memory)}
        >
          {isSaving ? "保存中…" : "保存确认"}
        </button>
      </footer>
    </Dialog>
  );
}
