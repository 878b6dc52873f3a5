import { useEffect, useState } from "react";
import { unixNow } from "../../contract/unix-time";
import type { Chapter, CreativeWork, GenerationAction, GenerationJob, Quote } from "../../contract/works";
import { rowKey } from "../../kit/row-keys";
import { ask } from "../controls/ask";
import { change, usePart } from "../controls/store";
import { useLoaded } from "../controls/use-loaded";
import { useLanguage } from "../languages/use-language";
import { siteApi, tellSpent } from "../requests/site-api";
import { generationPayload } from "../works/creative-work";
import { updateRow, workRows } from "../works/work-rows";
import { type CreativeEditor, editWork, fetchWork, runExclusive, saveIpWork, takeResult } from "./creative-editor";
import { isUnderWay } from "./desk-rows";

/** A price that waits for the author's word. It holds for one state of the work. */
export interface PendingQuote extends Quote {
  work_id: string;
  work_version: number;
  /** However often the job is started on it, it is done and paid once. */
  request_id: string;
}

export type GenerationCycle = ReturnType<typeof useGenerationCycle>;

/**
 * What models do for the open work: first a quote, then a job, and then its result, which changes nothing until its author
 * takes it.
 */
export function useGenerationCycle(editor: CreativeEditor, work: CreativeWork) {
  const { t } = useLanguage();
  const [quote, setQuote] = useState<PendingQuote | null>(null);
  const [shownJob, showJob] = useState("");
  /** Ids of jobs whose results were taken into a work that had moved on, of which the service knows nothing. */
  const [taken, setTaken] = useState<string[]>([]);
  const madeFrom = useSavedChapters(editor, work);
  const resultsOf = (job: GenerationJob, work: CreativeWork) => resultsInPlace(work, job, madeFrom(job));
  const jobs = useLoaded(
    async (before: GenerationJob[] | undefined) => {
      const items = await siteApi.list<GenerationJob>("/ip/generation/jobs", { work_id: work.id });
      // Who gets no result gets the points back.
      if (before?.some(job => isUnderWay(job) && items.some(({ id, status }) => id === job.id && status === "failed")))
        tellSpent();
      return before && isSameNews(before, items) ? before : items;
    },
    work.id,
    { everyMs: items => (items.some(isUnderWay) ? 2000 : undefined) },
  );

  /** A price or a result holds only for what the service has stored. */
  function requireUnchanged({ id, version }: Pick<CreativeWork, "id" | "version">): void {
    const { work, unsaved } = editor.state;
    if (work?.id !== id || unsaved || Number(work.version) !== Number(version))
      throw new Error(t("ip.workflow.save_again"));
  }

  const replace = (job: GenerationJob) => jobs.change(items => items.map(one => (one.id === job.id ? job : one)));

  return {
    quote: quote?.work_id === work.id ? quote : null,
    jobs: (jobs.value ?? []).map(job => (taken.includes(job.id) ? { ...job, applied_at: unixNow() } : job)),
    result: jobs.value?.find(job => job.id === shownJob),
    resultsOf,
    showResult: (job: GenerationJob | null) => showJob(job?.id ?? ""),
    dropQuote: () => setQuote(null),

    requestQuote: (action: GenerationAction, index: number, prompt: string, model?: string) =>
      runExclusive(editor, "quote", async () => {
        const saved = await saveIpWork(editor);
        requireUnchanged(saved);
        const order = generationPayload(saved, action, index, prompt, model);
        const answer = await siteApi.post<Quote>("/ip/generation/quote", order);
        requireUnchanged(saved);
        const { id: work_id, version: work_version } = saved;
        setQuote({ ...answer, work_id, work_version, request_id: crypto.randomUUID() });
      }),

    startGenerationJob: ({ quote_id, request_id, work_id, work_version }: PendingQuote) =>
      runExclusive(editor, "generate", async () => {
        requireUnchanged({ id: work_id, version: work_version });
        const { job } = await siteApi.post<{ job: GenerationJob }>("/ip/generation/jobs", { quote_id, request_id });
        jobs.change(items => [job, ...items.filter(one => one.id !== job.id)]);
        setQuote(null);
        void jobs.reload();
      }),

    cancelJob: ({ id }: GenerationJob) =>
      runExclusive(editor, "cancel", async () => {
        replace((await siteApi.post<{ job: GenerationJob }>(`${pathOf(id)}/cancel`, {})).job);
      }),

    applyJobResult: (job: GenerationJob) =>
      runExclusive(editor, "apply", async () => {
        const before = editor.state.work;
        if (before?.id !== job.work_id) throw new Error(t("ip.label.job_conflict"));
        requireUnchanged(before);
        try {
          const answer = await siteApi.post<{ work?: CreativeWork; job?: GenerationJob }>(`${pathOf(job.id)}/apply`, {
            version: before.version,
          });
          takeResult(editor, before, answer.work ?? (await fetchWork(before.id)));
          replace(answer.job ?? { ...job, applied_at: unixNow() });
          showJob("");
        } catch (error) {
          void jobs.reload();
          throw error;
        }
      }),

    /** Takes one generated chapter into the work as it is now, whatever has been written since it was ordered. */
    async applyFragment(job: GenerationJob, index: number): Promise<void> {
      const chapter = resultsOf(job, editor.state.work ?? work)[index];
      if (!chapter || !(await ask(t("ip.generation.replace_fragment_notice"), t("ip.action.apply")))) return;
      const { work: now } = editor.state;
      if (now?.id !== job.work_id) return;
      // It may have been moved while the question stood there.
      const place = resultsOf(job, now).indexOf(chapter);
      // Only its text is new. The chapter may have been given another title meanwhile.
      take(
        job,
        place < workRows(now).length
          ? updateRow(now, place, { text: chapter.text })
          : { ...now.content, chapters: [...(now.content.chapters ?? []), { ...chapter }] },
      );
    },

    /** Takes an outline into a work that has moved on. */
    adoptOutline(job: GenerationJob): void {
      const { work } = editor.state;
      const outline = job.result?.content.production?.outline;
      if (work?.id !== job.work_id || !outline) return;
      take(job, { ...work.content, production: { ...work.content.production, outline } });
    },
  };

  function take({ id }: GenerationJob, content: CreativeWork["content"]): void {
    editWork(editor, { content });
    setTaken(ids => [...ids, id]);
    showJob("");
    change(editor, { error: null, notice: "ip.label.unsaved" });
  }
}

/** Gives the keys of the chapters from which a job's result was made, where that version could be seen here. */
function useSavedChapters(editor: CreativeEditor, work: CreativeWork) {
  const unsaved = usePart(editor, state => state.unsaved);
  const [versions] = useState(() => new Map<string, string[]>());
  useEffect(() => {
    if (!unsaved) versions.set(`${work.id} ${work.version}`, workRows(work).map(rowKey));
  }, [versions, work, unsaved]);
  return ({ work_id, version }: GenerationJob) => versions.get(`${work_id} ${version}`);
}

/**
 * Generated chapters where their own stand now: these may have been moved since. One whose own was deleted comes after all
 * others. Where nobody knows what it was made from, its title tells, or else its place.
 */
export function resultsInPlace(work: CreativeWork, { result }: GenerationJob, madeFrom?: string[]): (Chapter | null)[] {
  const rows = workRows(work) as Chapter[];
  const placed: (Chapter | null)[] = [];
  for (const [index, chapter] of (result?.content.chapters ?? []).entries()) {
    if (!chapter) continue;
    const own = madeFrom?.[index];
    const isOwn = (row: Chapter) => (own ? rowKey(row) === own : chapter.title !== "" && row.title === chapter.title);
    const [place = -1, ...others] = rows.flatMap((row, place) => (isOwn(row) ? [place] : []));
    placed[place >= 0 && !others.length ? place : own ? Math.max(rows.length, placed.length) : index] = chapter;
  }
  return Array.from(placed, chapter => chapter ?? null);
}

const pathOf = (jobId: string): string => `/ip/generation/jobs/${encodeURIComponent(jobId)}`;

/** Results never change, and there can be many long ones. */
const isSameNews = (before: GenerationJob[], after: GenerationJob[]): boolean =>
  before.length === after.length &&
  before.every((job, place) => {
    const { id, status, progress, applied_at } = after[place] as GenerationJob;
    return job.id === id && job.status === status && job.progress === progress && job.applied_at === applied_at;
  });
