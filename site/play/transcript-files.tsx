import { LONGEST_NAME, MAX_TRANSCRIPT_BYTES, type TranscriptPreview } from "../../contract/play";
import { readText } from "../../contract/text-encoding";
import { fileName, startOf } from "../../story/plain-text";
import { ActionButton } from "../controls/action-button";
import { download } from "../controls/download";
import { FileButton } from "../controls/file-button";
import { Outcome } from "../controls/outcome";
import { Button, Form, TextButton, Tick } from "../controls/pieces";
import { useKept } from "../controls/reader";
import { change, type Store, usePart } from "../controls/store";
import { type Action, useAction } from "../controls/use-action";
import { useLoaded } from "../controls/use-loaded";
import type { TranscriptImport } from "../conversation/play-edits";
import { useHost } from "../requests/host";
import "./transcript-files.css";

interface ExportProps {
  /** The transcript, and a name for it. */
  getText(): Promise<{ text: string; name: string }>;
  disabled: boolean;
}

/** Takes the open conversation out as a text file. */
export function Export({ getText, disabled }: ExportProps) {
  const { application } = useHost();
  const making = useAction(async () => {
    const { text, name } = await getText();
    download(`${transcriptName(name)}.txt`, new Blob([text], { type: "text/plain;charset=utf-8" }));
    return application ? "TXT 文件已备好，保存在哪里由你选择。" : "已生成 TXT 文件。";
  });
  return (
    <section>
      <h3>文本文件</h3>
      <p className="s-note">导出当前会话的全部玩家输入和 AI 回复，使用 UTF-8 编码。</p>
      <div className="ui-actions">
        <ActionButton action={making} disabled={disabled} busy="正在生成…">
          导出 TXT 文件
        </ActionButton>
        <Outcome of={making} />
      </div>
    </section>
  );
}

export const transcriptName = (name: string): string =>
  startOf(fileName(name).replace(/[. ]+$/, ""), 100) || "游玩会话";

interface ImportProps {
  /** By which the reader finds what they have chosen when they come back. */
  keptAs: string;
  preview(text: string): Promise<TranscriptPreview>;
  /** Whether the new conversation is open. Fails with a sentence. */
  create(data: TranscriptImport): Promise<boolean>;
}

/** A file, and what its reader says about it. */
interface Choice {
  file: File;
  /** Of the request that will make a conversation of it. */
  id: string;
  name: string;
  keepsPartial: boolean;
}

/** Makes a new conversation from a text file. */
export function Import({ keptAs, preview, create }: ImportProps) {
  const store = useKept(keptAs, (): Store<{ choice?: Choice }> => ({ state: {}, listeners: new Set() }));
  const choice = usePart(store, state => state.choice);
  const transcript = useLoaded(() => read(choice?.file as File, preview), choice?.id ?? null, { isReadOnce: true });
  const creating = useAction(async ({ id, name, keepsPartial }: Choice) => {
    const text = transcript.value?.text ?? "";
    const isOpen = await create({
      format: "txt",
      text,
      name: name.trim(),
      confirm_partial: keepsPartial,
      request_id: id,
    });
    if (isOpen && store.state.choice?.id === id) change(store, { choice: undefined });
  });

  function choose(file?: File): void {
    creating.clear();
    const choice = file && { file, id: crypto.randomUUID(), name: nameOf(file.name), keepsPartial: false };
    change(store, { choice });
  }

  return (
    <section className="l-transcript">
      <h3>从 TXT 新建会话</h3>
      <p className="s-note">选择 UTF-8 文本。每个文件最多 10 MiB、500 轮。导入后会打开新的会话。</p>
      <details>
        <summary>查看文本格式</summary>
        <pre translate="no">{sample}</pre>
        <p className="s-note">
          正文支持换行。正文中独占一行的分隔线、以角色标记开头的行和以反斜杠开头的行，可在行首多写一个反斜杠。
        </p>
      </details>
      <div className="ui-actions">
        <FileButton accept=".txt,text/plain" disabled={creating.isBusy} onFile={choose}>
          选择 TXT 文件
        </FileButton>
        {choice && (
          <>
            <b translate="no">{choice.file.name}</b>
            <TextButton disabled={creating.isBusy} onClick={() => choose()}>
              取消导入
            </TextButton>
          </>
        )}
      </div>
      {transcript.isLoading && <p role="status">正在预览…</p>}
      {transcript.failure && <p role="alert">{transcript.failure}</p>}
      {choice && transcript.value && (
        <ImportForm
          report={transcript.value.report}
          choice={choice}
          onChange={fields => change(store, { choice: { ...choice, ...fields } })}
          creating={creating}
        />
      )}
    </section>
  );
}

const sample = `[USER]: 你的行动
#-------------------------------------------#
[AI]: 世界的回应
#===========================================#`;

async function read(file: File, preview: ImportProps["preview"]) {
  if (file.size > MAX_TRANSCRIPT_BYTES) throw new Error("TXT 文件不能超过 10 MiB。");
  const text = await readText(file);
  return { text, report: await preview(text) };
}

export const nameOf = (file: string): string =>
  startOf(file.replace(/\.txt$/i, ""), LONGEST_NAME).trim() || "导入的会话";

interface FormProps {
  report: TranscriptPreview;
  choice: Choice;
  onChange(fields: Partial<Choice>): void;
  creating: Action<[Choice]>;
}

function ImportForm({ report, choice, onChange, creating }: FormProps) {
  const { count, partial, warnings, first } = report;
  const { name, keepsPartial } = choice;
  const isReady = !!name.trim() && (partial === 0 || keepsPartial);
  return (
    <Form onSend={() => isReady && creating.run(choice)}>
      <p>已识别 {count} 轮对话。</p>
      <details>
        <summary>首轮预览</summary>
        <p>
          玩家：<span translate="no">{first.query || "（空）"}</span>
        </p>
        <p>
          AI：<span translate="no">{first.answer || "（空）"}</span>
        </p>
      </details>
      {partial > 0 && (
        <div className="l-partial">
          <p>
            {partial} 轮缺少一侧正文。已有内容会完整保留。
            {warnings.map(({ round, missing }) => `第 ${round} 轮缺少${missing}`).join("；")}
          </p>
          <Tick isOn={keepsPartial} onChange={keepsPartial => onChange({ keepsPartial })}>
            保留不完整回合并导入
          </Tick>
        </div>
      )}
      <label className="ui-field">
        新会话名称
        <input
          required
          maxLength={LONGEST_NAME}
          translate="no"
          value={name}
          readOnly={creating.isBusy}
          onChange={event => onChange({ name: event.target.value })}
        />
      </label>
      <Outcome of={creating} />
      <div className="ui-actions">
        <Button type="submit" className="primary" disabled={!isReady || creating.isBusy}>
          {creating.isBusy ? "正在导入…" : "导入为新会话"}
        </Button>
      </div>
    </Form>
  );
}
