import { useState } from "react";
import { flushSync } from "react-dom";
import type { MemoryAnswer, MemoryEdit, MemoryView } from "../../contract/play";
import { ask } from "../controls/ask";
import { Dialog } from "../controls/dialog";
import { Tick } from "../controls/tick";
import { useAction } from "../controls/use-action";
import { useLoaded } from "../controls/use-loaded";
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

/** What the reader has changed, and the revision and the summary on which that rests. */
interface Edit extends Partial<MemoryView> {
  before: string;
}

const REFRESH_MS = 2200;
const PATH = "/conversations/memory";

/** What the story remembers: a summary that the reader can correct, and who has to do with whom. */
export function Memory({ conversation, reach, onSaved, onClose }: Props) {
  const { application } = useHost();
  const [tab, setTab] = useState<"summary" | "people">("summary");
  const [edit, setEdit] = useState<Edit | null>(null);
  const stored = useLoaded(
    async () => (await siteApi.get<MemoryAnswer>(PATH, { conversation_id: conversation })).memory,
    conversation,
    {
      part: tab,
      everyMs: ({ graphPending }) => (tab === "people" && graphPending ? REFRESH_MS : undefined),
      shows: ({ id }) => id === conversation,
    },
  );
  const memory = stored.value && { ...stored.value, ...edit };

  const saving = useAction(async ({ summary, summary_on, world_on, revision }: MemoryView) => {
    const body: MemoryEdit = {
      conversation_id: conversation,
      summary,
      summary_on,
      world_on,
      expected_revision: revision,
    };
    const answer = await siteApi.post<MemoryAnswer>(PATH, body);
    stored.change(() => answer.memory);
    setEdit(null);
    onSaved(answer.memory);
    return "已保存到本次轮回";
  });
  const revealing = useAction(reveal);

  const change = (fields: Partial<MemoryView>) =>
    setEdit({ revision: memory?.revision, before: memory?.summary ?? "", ...edit, ...fields });

  /** What the story has added comes behind the reader's words. They give way to another text only when the reader says so. */
  const reading = useAction(async () => {
    const { memory } = await siteApi.get<MemoryAnswer>(PATH, { conversation_id: conversation });
    const { revision, summary: now } = memory;
    const { summary, before = "" } = edit ?? {};
    if (summary !== undefined && now.startsWith(before)) {
      const added = now.slice(before.length);
      setEdit(edit => edit && { ...edit, revision, before: now, summary: (edit.summary ?? "") + added });
    } else if (summary === undefined || (await ask("对记忆的修改还没有保存。", "舍弃修改"))) setEdit(null);
    else return;
    for (const action of [saving, revealing]) action.clear();
    await stored.reload();
  });
  const failure = saving.failure || revealing.failure || reading.failure || stored.failure;

  async function close(): Promise<void> {
    if (!edit || (await ask("对记忆的修改还没有保存。", "不保存并关闭"))) onClose();
  }

  async function reveal(messageId: string): Promise<void> {
    await reach(messageId).catch(() => {});
    const message = await findMessage(messageId);
    if (!message) throw new Error("这条消息当前无法定位，可在事件中阅读保存的原文。");
    // Behind an open dialog nothing can have the focus.
    flushSync(onClose);
    goToMessage(message);
    message.classList.add("l-focus-source");
    setTimeout(() => message.classList.remove("l-focus-source"), 2200);
  }

  const isSummary = tab === "summary";
  const switchName = isSummary ? "summary_on" : "world_on";
  return (
    <Dialog title="记忆强化" className="l-settings l-memory" isUnsaved={!!edit} onClose={() => void close()}>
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
              <button
                type="button"
                className="wr-btn text"
                disabled={reading.isBusy}
                onClick={() => void reading.run()}
              >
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
                disabled={saving.isBusy}
                onChange={event => change({ summary: event.target.value })}
              />
              <button
                type="button"
                className="wr-btn text"
                disabled={saving.isBusy || !memory.summary}
                onClick={() => change({ summary: "" })}
              >
                清空总结
              </button>
            </div>
          )}
          {memory && !isSummary && (
            <NetworkView graph={memory.graph} isPending={memory.graphPending} onReveal={id => void revealing.run(id)}>
              {application && <GuestInvitation conversation={conversation} />}
            </NetworkView>
          )}
        </div>
      </div>
      <footer>
        <span role="status">{!edit && saving.notice}</span>
        <button
          type="button"
          className="wr-btn primary"
          disabled={saving.isBusy || !memory}
          onClick={() => memory && void saving.run(memory)}
        >
          {saving.isBusy ? "保存中…" : "保存确认"}
        </button>
      </footer>
    </Dialog>
  );
}
