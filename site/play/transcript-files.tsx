import { type FormEvent, useRef, useState } from "react";
import type { TranscriptPreview } from "../../contract/play";
import { fileName, startOf } from "../../src/story/plain-text";
import { download } from "../controls/download";
import { FileButton } from "../controls/file-button";
import { Tick } from "../controls/tick";
import type { TranscriptImport } from "../conversation/play-edits";
import "./transcript-files.css";

interface ExportProps {
  /** The transcript, and a name for it. */
  getText(): Promise<{ text: string; name: string }>;
  disabled: boolean;
}

/** Takes the open conversation out as a text file. */
export function Export({ getText, disabled }: ExportProps) {
  const [isBusy, setBusy] = useState(false);
  const [message, setMessage] = useState("");

  async function run(): Promise<void> {
    setBusy(true);
    setMessage("");
    try {
      const { text, name } = await getText();
      download(`${transcriptName(name)}.txt`, new Blob([text], { type: "text/plain;charset=utf-8" }));
      setMessage("已生成 TXT 文件。");
    } catch (error) {
      setMessage((error as Error).message || "导出失败。");
    }
    setBusy(false);
  }

  return (
    <section>
      <h3>文本文件</h3>
      <p className="s-note">导出当前会话的全部玩家输入和 AI 回复，使用 UTF-8 编码。</p>
      <div className="ui-actions">
        <button type="button" className="wr-btn" disabled={disabled || isBusy} onClick={() => void run()}>
          {isBusy ? "正在生成…" : "导出 TXT 文件"}
        </button>
        <span role="status">{message}</span>
      </div>
    </section>
  );
}

export const transcriptName = (name: string): string =>
  startOf(fileName(name).replace(/[. ]+$/, ""), 100) || "游玩会话";

interface ImportProps {
  preview(text: string): Promise<TranscriptPreview>;
  /** Opens the new conversation. Fails with a sentence. */
  create(data: TranscriptImport): Promise<unknown>;
}

type Choice = { file: string } & (
  | { state: "reading" }
  | { state: "failed"; message: string }
  | { state: "read"; text: string; report: TranscriptPreview; requestId: string }
);

const LONGEST_FILE = 10 * 1024 * 1024;

/** Makes a new conversation from a text file. */
export function Import({ preview, create }: ImportProps) {
  const [choice, setChoice] = useState<Choice | null>(null);
  const [isSaving, setSaving] = useState(false);
  /** A file that was chosen or given up meanwhile wins over the one that is still being read. */
  const latest = useRef<File>(null);

  async function choose(file: File): Promise<void> {
    latest.current = file;
    setChoice({ file: file.name, state: "reading" });
    const next = await read(file, preview);
    if (latest.current === file) setChoice(next);
  }

  function forget(): void {
    latest.current = null;
    setChoice(null);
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
        <FileButton accept=".txt,text/plain" disabled={isSaving} onFile={file => void choose(file)}>
          选择 TXT 文件
        </FileButton>
        {choice && (
          <>
            <b translate="no">{choice.file}</b>
            <button type="button" className="wr-btn text" disabled={isSaving} onClick={forget}>
              取消导入
            </button>
          </>
        )}
      </div>
      {choice?.state === "reading" && <p role="status">正在预览…</p>}
      {choice?.state === "failed" && <p role="alert">{choice.message}</p>}
      {choice?.state === "read" && (
        <ImportForm
          key={choice.requestId}
          report={choice.report}
          name={nameOf(choice.file)}
          onSaving={setSaving}
          onCreate={(name, confirm_partial) =>
            create({ format: "txt", text: choice.text, name, confirm_partial, request_id: choice.requestId })
          }
        />
      )}
    </section>
  );
}

const sample = `[USER]: 你的行动
#-------------------------------------------#
[AI]: 世界的回应
#===========================================#`;

async function read(file: File, preview: ImportProps["preview"]): Promise<Choice> {
  try {
    if (file.size > LONGEST_FILE) throw new Error("TXT 文件不能超过 10 MiB。");
    const text = decode(await file.arrayBuffer());
    const report = await preview(text);
    return { file: file.name, state: "read", text, report, requestId: crypto.randomUUID() };
  } catch (error) {
    return { file: file.name, state: "failed", message: (error as Error).message || "无法读取 TXT 文件。" };
  }
}

function decode(bytes: ArrayBuffer): string {
  try {
    return new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch (cause) {
    throw new Error("无法读取为 UTF-8 文本，请将文件另存为 UTF-8 后重试。", { cause });
  }
}

export const nameOf = (file: string): string => startOf(file.replace(/\.txt$/i, ""), 150).trim() || "导入的会话";

interface FormProps {
  report: TranscriptPreview;
  name: string;
  onSaving(isSaving: boolean): void;
  onCreate(name: string, keepsPartial: boolean): Promise<unknown>;
}

function ImportForm({ report, name: suggested, onSaving, onCreate }: FormProps) {
  const { count, partial, warnings, first } = report;
  const [name, setName] = useState(suggested);
  const [keepsPartial, setKeepsPartial] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState("");
  const isReady = !!name.trim() && (partial === 0 || keepsPartial);

  async function submit(event: FormEvent): Promise<void> {
    event.preventDefault();
    if (!isReady || isBusy) return;
    const rest = (isBusy: boolean) => {
      setBusy(isBusy);
      onSaving(isBusy);
    };
    rest(true);
    setFailure("");
    try {
      await onCreate(name.trim(), keepsPartial);
    } catch (error) {
      setFailure((error as Error).message || "未能导入，请重试。");
    }
    rest(false);
  }

  return (
    <form onSubmit={event => void submit(event)}>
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
          <Tick isOn={keepsPartial} onChange={setKeepsPartial}>
            保留不完整回合并导入
          </Tick>
        </div>
      )}
      <label className="ui-field">
        新会话名称
        <input
          required
          maxLength={150}
          translate="no"
          value={name}
          disabled={isBusy}
          onChange={event => setName(event.target.value)}
        />
      </label>
      {failure && <p role="alert">{failure}</p>}
      <div className="ui-actions">
        <button type="submit" className="wr-btn primary" disabled={!isReady || isBusy}>
          {isBusy ? "正在导入…" : "导入为新会话"}
        </button>
      </div>
    </form>
  );
}
