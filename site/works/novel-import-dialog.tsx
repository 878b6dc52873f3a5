import { type DragEvent, type ReactNode, useEffect, useRef, useState } from "react";
import { useNavigate } from "react-router";
import { type CreativeWork, type ImportPreview, MOST_TITLE_LETTERS } from "../../contract/works";
import { LanguageOptions } from "../controls/language-picker";
import { Failure } from "../controls/outcome";
import { Button, TextButton, Tick } from "../controls/pieces";
import { importText } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { useReturn, useSession } from "../requests/session";
import { LostAnswer, RequestFailure, siteApi } from "../requests/site-api";
import { written } from "./creative-work";
import { IpDialog } from "./ip-dialog";
import { LineIcon } from "./line-icon";
import {
  checkImportFile,
  type ImportTextKey,
  importDraftBody,
  newRequestId,
  normalizeImportPreview,
  readFileBase64,
} from "./novel-import";
import { IpField } from "./work-pieces";
import "./novel-import-dialog.css";

const EXCERPT = 10_000;

/** A button that brings in a manuscript. Its chapters are seen before anything is stored. */
export function NovelImportDialog({ className = "" }: { className?: string }) {
  const { lang } = useLanguage();
  const { user } = useSession();
  const reader = user?.id ?? "";
  /** Whose it is: for somebody else it closes, and what is on its way is dropped. */
  const [openFor, setOpenFor] = useState<string | null>(null);
  return (
    <>
      <Button className={className} onClick={() => setOpenFor(reader)}>
        <PageIcon size={16} />
        {importText("import_file", lang)}
      </Button>
      {openFor === reader && <ImportDialog isSignedIn={!!user} onClose={() => setOpenFor(null)} />}
    </>
  );
}

interface State {
  file?: File;
  preview?: ImportPreview;
  title: string;
  language: string;
  hasRights: boolean;
  phase: "" | "reading" | "creating";
  error?: { key: ImportTextKey; detail: string };
}

const empty: State = { title: "", language: "zh-Hans", hasRights: false, phase: "" };

function ImportDialog({ isSignedIn, onClose }: { isSignedIn: boolean; onClose(): void }) {
  const { lang, t } = useLanguage();
  const navigate = useNavigate();
  const say = (key: ImportTextKey) => importText(key, lang);
  const chooser = useRef<HTMLInputElement>(null);
  const { state, encoding, setEncoding, take, read, create, edit, putAside } = useImport(onClose);
  const { file, preview, phase, error } = state;
  const isBusy = phase !== "";
  const close = () => {
    if (phase !== "creating") onClose();
  };

  const signIn = <Button onClick={() => navigate("/auth?mode=login")}>{t("login")}</Button>;
  if (!isSignedIn)
    return (
      <IpDialog title={say("import_file")} onClose={close}>
        <div className="dlg-body">
          <p>{say("intro")}</p>
          <p>{t("ip.label.login_required")}</p>
          {signIn}
        </div>
      </IpDialog>
    );

  return (
    <IpDialog title={say("import_file")} onClose={close} wide={!!preview}>
      <div className="dlg-body" aria-busy={isBusy}>
        <p>{say("intro")}</p>
        <input
          ref={chooser}
          type="file"
          accept=".txt,.md,.docx"
          multiple
          hidden
          onChange={({ target }) => {
            const files = [...(target.files ?? [])];
            target.value = "";
            if (files.length > 0) take(files);
          }}
        />
        {preview ? (
          <Preview
            state={state}
            preview={preview}
            say={say}
            isBusy={isBusy}
            name={preview.filename || file?.name || ""}
            onChange={edit}
            onReplace={() => {
              putAside();
              chooser.current?.click();
            }}
          />
        ) : (
          <DropZone isBusy={isBusy} onFiles={take}>
            <PageIcon size={26} />
            <b>{say("drop")}</b>
            <Button disabled={isBusy} onClick={() => chooser.current?.click()}>
              {say("choose")}
            </Button>
            <small>{say("limits")}</small>
            <small>{say("extraction")}</small>
          </DropZone>
        )}
        {!preview && (
          <IpField label={say("encoding")}>
            <select value={encoding} disabled={isBusy} onChange={({ target }) => setEncoding(target.value)}>
              <option value="auto">{say("auto")}</option>
              <option value="utf-8">UTF-8</option>
              <option value="gb18030">GB18030 / GBK</option>
            </select>
          </IpField>
        )}
        {!preview && file && (
          <p className="lip-file" {...written}>
            {file.name}
          </p>
        )}
        <p role="status" className="lip-phase">
          {phase && say(phase)}
        </p>
        {error && (
          <div className="lip-fault">
            <Failure text={say(error.key)}>
              {error.detail && <small>{error.detail}</small>}
              {error.key === "session_error" && signIn}
              {!preview && file && error.key !== "session_error" && (
                <TextButton disabled={isBusy} onClick={() => void read(file)}>
                  {t("ip.action.retry")}
                </TextButton>
              )}
            </Failure>
          </div>
        )}
        <p className="l-muted lip-private">{say("private_notice")}</p>
      </div>
      {preview && (
        <footer>
          <Button
            className="primary"
            disabled={isBusy || !state.hasRights || !state.title.trim()}
            onClick={() => void create()}
          >
            {say(phase === "creating" ? "creating" : "create")}
          </Button>
        </footer>
      )}
    </IpDialog>
  );
}

/** Reads a file, and makes a novel of it when its author agrees. */
function useImport(onClose: () => void) {
  const navigate = useNavigate();
  const [state, setState] = useState(empty);
  const [encoding, setEncoding] = useState("auto");
  const isAtWork = useRef(false);
  const fileReader = useRef<FileReader | null>(null);
  /** Counts what was begun: only the answer to the last one is heard. */
  const generation = useRef(0);
  const requestId = useRef("");
  const change = (fields: Partial<State>) => setState(state => ({ ...state, ...fields }));

  function cancel(): void {
    generation.current++;
    fileReader.current?.abort();
    isAtWork.current = false;
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: it ends with the dialog
  useEffect(() => cancel, []);
  // That one must sign in has been heeded.
  useReturn(() => change({ error: undefined }));

  function take(files: FileList | File[]): void {
    const [file, ...others] = files;
    if (file && others.length === 0) void read(file);
    else change({ error: { key: "one_file", detail: "" } });
  }

  async function read(chosen: File): Promise<void> {
    if (isAtWork.current) return;
    const fault = checkImportFile(chosen);
    requestId.current = "";
    const begun = { preview: undefined, hasRights: false };
    if (fault) return change({ ...begun, file: undefined, error: { key: fault, detail: "" } });
    isAtWork.current = true;
    change({ ...begun, file: chosen, error: undefined, phase: "reading" });
    const own = ++generation.current;
    const isCurrent = () => own === generation.current;
    try {
      const data_base64 = await readFileBase64(chosen, fileReader);
      if (!isCurrent()) return;
      const answer = await siteApi.post<{ preview: unknown }>("/ip/import-file", {
        filename: chosen.name,
        data_base64,
        encoding: /\.docx$/i.test(chosen.name) ? "auto" : encoding,
        // Reading it again does no harm, so nobody needs to compare two files of this size.
        request_id: newRequestId(),
      });
      if (!isCurrent()) return;
      const preview = normalizeImportPreview(answer.preview);
      requestId.current = newRequestId();
      change({ preview, title: [...preview.title].slice(0, MOST_TITLE_LETTERS).join("") });
    } catch (error) {
      if (isCurrent()) change({ error: describeReading(error) });
    }
    if (!isCurrent()) return;
    isAtWork.current = false;
    change({ phase: "" });
  }

  async function create(): Promise<void> {
    const { preview } = state;
    if (isAtWork.current || !preview) return;
    let body: Record<string, unknown>;
    try {
      body = importDraftBody(preview, state.title, state.language, state.hasRights, requestId.current);
    } catch (error) {
      const isTitle = error instanceof Error && error.message === "title_error";
      return change({ error: { key: isTitle ? "title_error" : "preview_error", detail: "" } });
    }
    isAtWork.current = true;
    change({ error: undefined, phase: "creating" });
    const own = ++generation.current;
    try {
      const { work } = await siteApi.post<{ work?: Partial<CreativeWork> }>("/ip/workshop", body);
      if (own !== generation.current) return;
      if (!work?.id) throw new Error("create_error");
      void navigate(`/workshop?kind=novel&work=${encodeURIComponent(work.id)}`);
      return onClose();
    } catch (error) {
      if (own !== generation.current) return;
      isAtWork.current = false;
      change({ phase: "", error: describeFailure(error, "create_error") });
    }
  }

  return {
    state,
    encoding,
    setEncoding,
    take,
    read,
    create,
    /** What is asked for is another novel from now on. */
    edit(fields: Partial<State>): void {
      if ("title" in fields || "language" in fields) requestId.current = newRequestId();
      change(fields);
    },
    putAside(): void {
      requestId.current = "";
      setState({ ...empty, language: state.language });
    },
  };
}

const codes: Record<number, ImportTextKey> = { 401: "session_error", 413: "size_error", 415: "type_error" };

/** The service's own sentence stands below, where it says more. */
function describeReading(error: unknown): State["error"] {
  if (error instanceof RequestFailure) {
    const key = codes[error.code];
    return key ? { key, detail: "" } : { key: "parse_error", detail: error.message };
  }
  const own = error instanceof Error && !(error instanceof LostAnswer) ? error.message : "";
  return { key: own === "read_error" || own === "preview_error" ? own : "parse_error", detail: "" };
}

function describeFailure(error: unknown, otherwise: ImportTextKey): State["error"] {
  if (!(error instanceof RequestFailure)) return { key: otherwise, detail: "" };
  return error.code === 401 ? { key: "session_error", detail: "" } : { key: otherwise, detail: error.message };
}

interface DropParts {
  isBusy: boolean;
  onFiles(files: FileList): void;
  children: ReactNode;
}

function DropZone({ isBusy, onFiles, children }: DropParts) {
  const [isOver, setOver] = useState(false);
  const hover = (event: DragEvent) => {
    event.preventDefault();
    setOver(!isBusy);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button in it does the same for the keyboard
    <div
      className={`lip-drop${isOver ? " over" : ""}`}
      onDragOver={hover}
      onDragLeave={() => setOver(false)}
      onDrop={event => {
        event.preventDefault();
        setOver(false);
        if (!isBusy) onFiles(event.dataTransfer.files);
      }}
    >
      {children}
    </div>
  );
}

interface PreviewParts {
  state: State;
  preview: ImportPreview;
  name: string;
  isBusy: boolean;
  say(key: ImportTextKey): string;
  onChange(fields: Partial<State>): void;
  onReplace(): void;
}

function Preview({ state, preview, name, isBusy, say, onChange, onReplace }: PreviewParts) {
  const { lang, t } = useLanguage();
  const [shown, show] = useState(0);
  const { chapters } = preview.content;
  const { text = "" } = chapters[shown] ?? {};
  const letters = Array.from(text.slice(0, 2 * EXCERPT + 2));
  const isLong = letters.length > EXCERPT;
  return (
    <div className="lip-parsed">
      <section>
        <div className="lip-which">
          <h3>{say("preview")}</h3>
          <small {...written}>{name}</small>
          <TextButton disabled={isBusy} onClick={onReplace}>
            {say("replace")}
          </TextButton>
        </div>
        <label className="lip-which">
          {t("ip.reader.chapter")}
          <select value={shown} disabled={isBusy} onChange={({ target }) => show(Number(target.value))}>
            {chapters.map(({ title }, place) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a chapter is its place
              <option key={place} value={place}>
                {place + 1}. {title}
              </option>
            ))}
          </select>
        </label>
        {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keys scroll it */}
        <div key={shown} className="wr-prose" role="region" tabIndex={0} aria-label={say("preview")} dir="auto">
          {letters
            .slice(0, EXCERPT)
            .join("")
            .split(/\n\s*\n/)
            .map((paragraph, place) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a paragraph is its place
              <p key={place}>{paragraph}</p>
            ))}
        </div>
        {isLong && <p className="l-muted">{say("truncated")}</p>}
      </section>
      <div>
        <dl>
          <div>
            <dt>{t("ip.reader.chapter")}</dt>
            <dd>{chapters.length}</dd>
          </div>
          <div>
            <dt>{say("characters")}</dt>
            <dd>{preview.stats.characters.toLocaleString(lang)}</dd>
          </div>
        </dl>
        <IpField label={t("ip.field.title")}>
          <input
            value={state.title}
            maxLength={MOST_TITLE_LETTERS}
            disabled={isBusy}
            translate="no"
            onChange={({ target }) => onChange({ title: target.value })}
          />
        </IpField>
        <IpField label={say("source_language")}>
          <select
            value={state.language}
            disabled={isBusy}
            onChange={({ target }) => onChange({ language: target.value })}
          >
            <LanguageOptions />
          </select>
        </IpField>
        {preview.warnings.length > 0 && (
          <div>
            <h4>{say("warnings")}</h4>
            <ul>
              {preview.warnings.map(warning => (
                <li key={warning}>{warning}</li>
              ))}
            </ul>
          </div>
        )}
        <Tick isOn={state.hasRights} isResting={isBusy} onChange={hasRights => onChange({ hasRights })}>
          {say("rights")}
        </Tick>
      </div>
    </div>
  );
}

/** A page with an arrow that leads up into it. */
const PageIcon = ({ size }: { size: number }) => (
  <LineIcon path="M14 3H6v18h12V7zM14 3v4h4M12 17v-6M9.5 13.3l2.5-2.5 2.5 2.5" size={size} />
);
