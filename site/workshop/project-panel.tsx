import { pictureTypes } from "../../contract/media-path";
import { type Capabilities, type CreativeWork, MOST_TITLE_LETTERS, type WorkFields } from "../../contract/works";
import { FileButton } from "../controls/file-button";
import { LanguageOptions } from "../controls/language-picker";
import { Button, TextLink, Tick } from "../controls/pieces";
import { useWords } from "../controls/reader";
import { change, usePart } from "../controls/store";
import { withColon } from "../languages/languages";
import { useLanguage } from "../languages/use-language";
import { written } from "../works/creative-work";
import { IpField, LineageNote, WorkStatusBadge } from "../works/work-pieces";
import { type CreativeEditor, editWork, isLocked, runExclusive, submitForReview, takeCover } from "./creative-editor";
import { JobList } from "./desk-assistant";
import type { GenerationCycle } from "./generation-cycle";
import { SetAsideDrafts } from "./set-aside-drafts";
import { WorkPartsEditor } from "./work-parts-editor";

interface Props {
  editor: CreativeEditor;
  work: CreativeWork;
  capabilities: Partial<Capabilities>;
  cycle: GenerationCycle;
  /** The chapter that is open. */
  selected: number;
  onSelect(index: number): void;
  onSave(): void;
  onPreview(): void;
}

/** What a model is asked to heed, for a job that is ordered here. */
const noWish = { prompt: "" };
const wordsIn = (wish: typeof noWish) => (wish.prompt ? wish : undefined);

/** The work as a whole, and its way to the readers. The desk shows it as "项目与发布". */
export function ProjectPanel({ editor, work, capabilities, cycle, selected, onSelect, onSave, onPreview }: Props) {
  const { lang, t } = useLanguage();
  const unsaved = usePart(editor, state => state.unsaved);
  const operation = usePart(editor, state => state.busy);
  const busy = operation !== "";
  const locked = isLocked(operation);
  const { jobs } = cycle;
  const wish = useWords(`prompt ${work.id}`, noWish, wordsIn);
  const prompt = usePart(wish, state => state.prompt);
  return (
    <div className="lip-editor">
      <header>
        <WorkStatusBadge work={work} />
        <small dir="ltr">v{work.version}</small>
        {unsaved && <small> · {t("ip.label.unsaved")}</small>}
        <span className="ui-actions">
          <Button className="small" disabled={busy} onClick={onPreview}>
            {t("ip.action.preview")}
          </Button>
          <Button className="small" disabled={busy || !unsaved} onClick={onSave}>
            {t("ip.action.save")}
          </Button>
        </span>
      </header>
      {work.review_note && (
        <p className="ui-error" translate="no">
          {withColon(t("ip.label.review_note"), lang)}
          <bdi>{work.review_note}</bdi>
        </p>
      )}
      {work.pending_revision_id && <p className="l-info lip-info">{t("ip.label.review_pending")}</p>}
      <LineageNote source={work.source} />
      <SetAsideDrafts editor={editor} work={work} />
      <div className="lip-form">
        <WorkFieldsForm editor={editor} work={work} locked={locked} busy={busy} />
        <WorkPartsEditor
          work={work}
          capabilities={capabilities}
          busy={busy}
          locked={locked}
          onSelect={onSelect}
          selectedIndex={selected}
          onChange={changes => editWork(editor, changes)}
          onGenerate={(action, index) => void cycle.requestQuote(action, index, prompt)}
        />
        <section>
          <h3>{t("ip.action.generate")}</h3>
          <IpField label={t("ip.field.prompt")}>
            <textarea
              rows={2}
              {...written}
              readOnly={locked}
              value={prompt}
              onChange={({ target }) => change(wish, { prompt: target.value })}
            />
          </IpField>
          {!capabilities.text && !capabilities.image && (
            <p className="l-muted">{t("ip.label.generation_unavailable")}</p>
          )}
          {capabilities.image_reason && <p className="l-muted">{capabilities.image_reason}</p>}
          {jobs.length > 0 && (
            <JobList
              title={t("ip.label.generation_jobs")}
              jobs={jobs}
              onPreview={cycle.showResult}
              onCancel={job => void cycle.cancelJob(job)}
              busy={busy}
            />
          )}
        </section>
        <Publishing editor={editor} work={work} busy={busy} locked={locked} />
      </div>
    </div>
  );
}

interface FormParts {
  editor: CreativeEditor;
  work: CreativeWork;
  busy: boolean;
  locked: boolean;
}

function WorkFieldsForm({ editor, work, busy, locked }: FormParts) {
  const { t } = useLanguage();
  const write = (fields: Partial<WorkFields>) => editWork(editor, fields);
  const upload = (file: File) => void runExclusive(editor, "upload", () => takeCover(editor, file));
  return (
    <>
      <IpField label={t("ip.field.title")}>
        <input
          value={work.title}
          maxLength={MOST_TITLE_LETTERS}
          {...written}
          readOnly={locked}
          onChange={({ target }) => write({ title: target.value })}
        />
      </IpField>
      <IpField label={t("ip.field.summary")}>
        <textarea
          rows={2}
          value={work.summary}
          maxLength={2000}
          {...written}
          readOnly={locked}
          onChange={({ target }) => write({ summary: target.value })}
        />
      </IpField>
      <IpField label={t("ip.field.language")}>
        <select value={work.language} disabled={locked} onChange={({ target }) => write({ language: target.value })}>
          <LanguageOptions />
        </select>
      </IpField>
      <div className="lip-cover-field">
        <IpField label={t("ip.field.cover")}>
          <input
            value={work.cover}
            dir="ltr"
            translate="no"
            readOnly={locked}
            onChange={({ target }) => write({ cover: target.value })}
          />
        </IpField>
        <FileButton accept={pictureTypes.join()} className="wr-btn" disabled={busy} onFile={upload}>
          {t("ip.action.upload")}
        </FileButton>
      </div>
    </>
  );
}

function Publishing({ editor, work, busy, locked }: FormParts) {
  const { t } = useLanguage();
  const hasRights = usePart(editor, state => state.hasRights);
  return (
    <footer>
      <Tick
        isOn={work.allow_derivatives}
        isResting={locked}
        onChange={allow_derivatives => editWork(editor, { allow_derivatives })}
      >
        {t("ip.field.allow_adapt")}
      </Tick>
      <Tick isOn={hasRights} isResting={locked} onChange={hasRights => change(editor, { hasRights })}>
        {t("ip.label.rights_confirmed")}
      </Tick>
      <p className="l-muted">{t("ip.label.versions_protected")}</p>
      <div className="ui-actions">
        <Button
          className="primary"
          disabled={busy || !hasRights || !!work.pending_revision_id}
          onClick={() => void runExclusive(editor, "submit", () => submitForReview(editor))}
        >
          {t("ip.action.submit")}
        </Button>
        {!hasRights && !work.pending_revision_id && <small className="l-muted">{t("ip.label.rights_needed")}</small>}
        {work.published_revision_id && (
          <TextLink to={`/stories/${encodeURIComponent(work.id)}`}>{t("ip.label.published_version")}</TextLink>
        )}
      </div>
    </footer>
  );
}
