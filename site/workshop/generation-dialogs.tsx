import type { ReactNode } from "react";
import type { Chapter, CreativeWork, GenerationJob } from "../../contract/works";
import { Button } from "../controls/pieces";
import { useLanguage } from "../languages/use-language";
import { jobActionLabel } from "../works/creative-work";
import { IpDialog } from "../works/ip-dialog";
import { ChapterText } from "../works/novel-reader";
import { WorkContent } from "../works/work-content";
import { OutlineProposal } from "../works/work-pieces";
import { workRows } from "../works/work-rows";
import { AiPlan } from "./desk-assistant";
import type { GenerationCycle, PendingQuote } from "./generation-cycle";

interface QuoteParts {
  quote: PendingQuote;
  busy: boolean;
  onStart(): void;
  onClose(): void;
  /** Why it couldn't be started. */
  children: ReactNode;
}

/** Says what a job will cost, before anything is paid. */
export function QuoteDialog({ quote, busy, onStart, onClose, children }: QuoteParts) {
  const { t } = useLanguage();
  return (
    <IpDialog title={t("ip.generation.title")} small onClose={() => busy || onClose()}>
      <div className="dlg-body">
        <p className="lip-price">
          <span>{jobActionLabel(quote.action, t)}</span>
          <b>
            {quote.cost} {quote.unit}
          </b>
          <small translate="no">{quote.model}</small>
        </p>
        <p className="l-muted">{t("ip.generation.refund_notice")}</p>
        {children}
      </div>
      <footer>
        <Button className="primary" disabled={busy} onClick={onStart}>
          {t("ip.generation.confirm")}
        </Button>
      </footer>
    </IpDialog>
  );
}

interface ResultParts {
  job: GenerationJob;
  work: CreativeWork;
  cycle: Pick<GenerationCycle, "resultsOf" | "applyJobResult" | "applyFragment" | "adoptOutline">;
  unsaved: boolean;
  busy: boolean;
  onClose(): void;
  /** Why it couldn't be taken. */
  children: ReactNode;
}

/** What a model has made. It stays with its job until the author takes it, whole or by the chapter. */
export function JobResultDialog({ job, work, cycle, unsaved, busy, onClose, children }: ResultParts) {
  const { t } = useLanguage();
  const { production } = job.result?.content ?? {};
  const chapters = cycle.resultsOf(job, work);
  const isFitting = !unsaved && Number(job.version) === Number(work.version);
  const isOutline = job.action === "outline";
  return (
    <IpDialog title={t("ip.label.job_result")} wide onClose={() => busy || onClose()}>
      <div className="dlg-body">
        <p className="l-muted">{t("ip.generation.apply_notice")}</p>
        {!isFitting && <p className="l-muted">{t("ip.generation.result_preserved")}</p>}
        {isOutline && <OutlineProposal outline={production?.outline} />}
        {job.action === "plan" && <AiPlan plan={production?.plan} />}
        {chapters.map(
          (chapter, index) =>
            chapter && (
              <GeneratedChapter
                // biome-ignore lint/suspicious/noArrayIndexKey: a chapter is its place
                key={index}
                chapter={chapter}
                index={index}
                work={work}
                busy={busy}
                onApply={() => cycle.applyFragment(job, index)}
              />
            ),
        )}
        {chapters.length > 0 && <InItsPlace job={job} work={work} chapters={chapters} />}
        {children}
      </div>
      <footer>
        <Button
          className="primary"
          // An outline can be taken into any state of the work, as a chapter can.
          disabled={busy || (!isOutline && (!isFitting || !!job.applied_at))}
          onClick={() => (isFitting && !job.applied_at ? void cycle.applyJobResult(job) : cycle.adoptOutline(job))}
        >
          {t(isOutline ? "ip.workflow.apply_outline" : "ip.action.apply")}
        </Button>
      </footer>
    </IpDialog>
  );
}

interface ChapterParts {
  chapter: Chapter;
  index: number;
  work: CreativeWork;
  busy: boolean;
  onApply(): void;
}

/** The new text beside what stands in its place now. */
function GeneratedChapter({ chapter, index, work, busy, onApply }: ChapterParts) {
  const { t } = useLanguage();
  const before = workRows(work)[index] as Chapter | undefined;
  const name = (title?: string) =>
    title && (
      <bdi translate="no">
        {" · "}
        {title}
      </bdi>
    );
  return (
    <details className="lip-piece" open>
      <summary>
        <b>
          {t("ip.reader.chapter")} {index + 1}
        </b>
      </summary>
      <div className={before?.text.trim() ? "lip-compare" : "lip-compare bare"}>
        <section>
          <h3>
            {t("ip.label.local_changes")}
            {name(before?.title)}
          </h3>
          <ChapterText text={before?.text ?? ""} />
        </section>
        <section>
          <h3>
            {t("ip.label.job_result")}
            {name(chapter.title)}
          </h3>
          <ChapterText text={chapter.text} />
        </section>
      </div>
      <Button disabled={busy} onClick={onApply}>
        {t("ip.action.apply")} · {index + 1}
      </Button>
    </details>
  );
}

/** The whole work with the result in it, to read on. */
function InItsPlace({ job, work, chapters }: Pick<ResultParts, "job" | "work"> & { chapters: (Chapter | null)[] }) {
  const { t } = useLanguage();
  const own = work.content.chapters ?? [];
  const rows = [...own.map((chapter, index) => chapters[index] ?? chapter), ...chapters.slice(own.length)];
  const shown = rows.filter(chapter => !!chapter);
  return (
    <details className="lip-piece">
      <summary>
        <b>{t("ip.label.readonly")}</b>
      </summary>
      <WorkContent
        work={{ ...work, id: `job-${job.id}`, content: { chapters: shown } }}
        begin={shown.findIndex(chapter => chapters.includes(chapter))}
      />
    </details>
  );
}
