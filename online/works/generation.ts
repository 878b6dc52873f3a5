import { randomUUID } from "node:crypto";
import { setTimeout } from "node:timers/promises";
import type { ModelMessage } from "../../contract/bridge";
import { ROOM_FOR_THOUGHTS } from "../../contract/chat";
import { type Fields, fieldsOf, inLines, numberOf, recordsOf, textOf } from "../../contract/loose-values";
import { unescaped } from "../../contract/sign-names";
import { unixNow } from "../../contract/unix-time";
import { wholePoints } from "../../contract/whole-points";
import {
  type Capabilities,
  type GeneratedContent,
  type GenerationAction,
  type GenerationJob,
  generationActions,
  MOST_OUTLINE_ENTRIES,
  type Production,
  type ProductionPlan,
  type Quote,
  type WorkContent,
} from "../../contract/works";
import { failureText } from "../../kit/failures";
import { PLAYED, polishPieces, withoutTitle } from "../../service/novel-polish";
import { ServiceRefusal } from "../../service/service-request";
import { endOf, jsonIn, listIn, withoutMiddle } from "../../story/plain-text";
import { type Asking, contextOf, type LibraryRecords, libraryOf } from "../libraries/libraries";
import { offeredModels, type StoredModel } from "../libraries/models";
import { bookPoints, spendPoints } from "../readers/ledger";
import type { User } from "../readers/people";
import { existing, notFound } from "../requests/call";
import { refuseForcedWords, type WordRecords } from "../requests/forced-words";
import { openMedia } from "./work-media";
import {
  asChapter,
  findWork,
  type Order,
  type Question,
  refuseOldVersion,
  type StoredJob,
  type StoredWork,
  type WorkRecords,
} from "./work-records";

type Records = WorkRecords & LibraryRecords & WordRecords;

/**
 * What models do for authors: they plan, outline, draft and polish. First comes a quote, then a job, and its result
 * changes nothing until the author applies it.
 */

/** How long a job waits and works at least, so that its author sees what happens. */
export const jobPace = { queuedMs: 1000, runningMs: 3000 };

const QUOTE_SECONDS = 600;

const longestAnswers: Record<GenerationAction, number> = { plan: 3000, outline: 3000, draft: 8000, polish: 10_000 };

export function capabilitiesFor(site: Records, user: User): Capabilities {
  const models = offeredModels(site);
  return {
    text: models.length > 0,
    image: false,
    voice: false,
    render: false,
    media_token: openMedia(site.works.media, user),
    models: models[0] ? { text: models[0].model } : {},
    model_options: { text: models.map(({ model, label }) => ({ model, label })) },
  };
}

// quotes

export function makeQuote(site: Records, work: StoredWork, fields: Fields): Quote {
  refuseOldVersion(work, fields.version);
  const action = generationActions.find(one => one === fields.action);
  if (work.kind !== "novel" || !action) throw new Error("这项生成暂时无法使用。");
  const model = findWriter(site, textOf(fields.model) || offeredModels(site)[0]?.model);
  const index = numberOf(fields.index);
  const prompt = textOf(fields.prompt).trim();
  const questions = questionsFor(work, action, index, prompt);
  const letters = questions
    .flatMap(question => question())
    .reduce((sum, { content }) => sum + textOf(content).length, 0);
  const tokens = letters + questions.length * longestAnswers[action];
  const quote: Quote = {
    quote_id: randomUUID(),
    action,
    cost: wholePoints((tokens / 1000) * model.price),
    unit: "点",
    model: model.model,
  };
  const order = { work_id: work.id, version: work.version, action, index, prompt, model, questions };
  site.works.quotes.set(quote.quote_id, {
    ...quote,
    user_id: work.owner_id,
    until: Date.now() / 1000 + QUOTE_SECONDS,
    order: { ...order, chapters: work.content.chapters ?? [] },
  });
  return quote;
}

function findWriter({ models }: Records, name?: string): StoredModel {
  const found = models.find(one => one.model === name && one.unit === "tokens" && one.is_enabled);
  if (!found) throw new Error("这个模型已经不在，请重新选择。");
  return found;
}

const INSTRUCTIONS: Record<GenerationAction, string> = {
  draft:
    "你是小说作者的写作伙伴。依据本章目标、大纲和人物设定写出这一章的完整正文，从前文自然接续，段落之间空一行。它会替换已有正文；续写时只写接下来的部分，以标记【续】开头（任何语言都原样写），已有正文会保留在它前面。只返回正文，不要标题、说明或评语。",
  polish:
    "你是小说作者的编辑。润色当前片段：保留剧情、人物、视角和语气，改顺叙述与对白，不增删情节，段落之间空一行。只返回润色后的正文，不要标题或说明。",
  outline: `你是小说作者的编辑。为作品列出至多 ${MOST_OUTLINE_ENTRIES} 个章节，它们会替换已有大纲。列到已有章节时沿用原标题，否则会被当作新的一章。只返回 JSON：{"outline":[{"title":"章节标题","brief":"本章写什么"}]}。`,
  plan: `你是小说作者的编辑。依据作品现状安排接下来的写作步骤，至多 8 步：outline 列出章节大纲，draft 起草、polish 润色一个已有章节。还没有的章节不能写成步骤，请在 summary 里提醒作者先添加。只返回 JSON：{"summary":"一两句建议","steps":[{"title":"步骤名","instruction":"给模型的具体要求","index":已有章节的序号（从 0 起）,"action":"outline、draft 或 polish"}]}。`,
};

/** Asked in Chinese, many write so too. */
const LANGUAGE = "除非另有要求，沿用已有正文的语言，还没有时用作品语言。";

/** Whoever was to copy what is written already would shorten it, or leave it out. */
const GOING_ON = /^[【[]续写?[】\]]\s*/;

const PRECEDING_LENGTH = 1300;
const NOTES_LENGTH = 6000;
/** Of as many chapters, each with its share of so many characters. */
const MOST_EXCERPTS = 60;
const EXCERPTS_LENGTH = 6000;

/** The chapter with what stands around it, and of the others what there is room for. */
function questionsFor(work: StoredWork, action: GenerationAction, index: number, prompt: string): Question[] {
  const { chapters = [], character_notes = "", style_bible = "", production = {} } = work.content;
  const { outline = [], chapter_briefs: briefs = {} } = production;
  // What has changed last, such as who has died, is written at the end.
  const shorten = (notes: string) => withoutMiddle(notes, NOTES_LENGTH, NOTES_LENGTH / 2);
  const notes = { 人物与世界设定: shorten(character_notes), 风格: shorten(style_bible) };
  const origin = work.source?.type === "interactive" ? PLAYED : undefined;
  const about = { 作品: work.title, 简介: work.summary, 来源: origin, 作品语言: work.language };
  const excerpts = Math.min(chapters.length, MOST_EXCERPTS);
  const share = EXCERPTS_LENGTH / excerpts;
  const latest = chapters.length - excerpts;
  // A chapter in the middle goes on from those before it, and leads to the next one.
  const first = action === "draft" ? Math.min(Math.max(index + 2 - excerpts, 0), latest) : latest;
  const written = chapters.map(({ title, text }, place) => ({
    序号: place,
    标题: title,
    目标: briefs[place] ?? "",
    字数: text.length,
    摘录: place < first || place >= first + excerpts ? undefined : withoutMiddle(text, share, share / 3, share / 2),
  }));
  const book = { ...about, ...notes, 已有大纲: outline, 已有章节: written };
  const ask = (task: Fields): ModelMessage[] => [
    { role: "system", content: INSTRUCTIONS[action] + LANGUAGE },
    { role: "user", content: JSON.stringify(task) },
  ];
  if (action === "outline" || action === "plan") {
    const last = chapters.findLast(({ text }) => text.trim());
    const task = action === "plan" ? "制作方案" : "章节大纲";
    return [() => ask({ 任务: task, ...book, 最近正文: endOf(last?.text ?? "", PRECEDING_LENGTH), 要求: prompt })];
  }
  const chapter = chapters[index];
  if (!chapter) throw new Error("这一章已经不在，请重新选择。");
  const place = { 本章: chapter.title || `第 ${index + 1} 章`, 本章目标: briefs[index] ?? "", 要求: prompt };
  // The chapters right before it may only be planned yet.
  const before = chapters.slice(0, index).findLast(({ text }) => text.trim())?.text;
  const after = (text = "") => ({ 衔接前文: endOf(text, PRECEDING_LENGTH) });
  if (action === "draft")
    return [() => ask({ 任务: "起草章节", ...book, ...after(before), ...place, 已有正文: chapter.text })];
  const pieces = polishPieces(chapter.text);
  if (pieces.length === 0) throw new Error("本章还没有可润色的正文。");
  return pieces.map(
    (piece, at) =>
      (lead = at ? pieces[at - 1] : before) =>
        ask({ 任务: "润色", ...about, ...notes, ...after(lead), ...place, 当前片段: piece }),
  );
}

// jobs

const viewOf = ({ user_id: _, index: __, prompt: ___, cost: ____, stop: _____, ...job }: StoredJob): GenerationJob =>
  job;

export const jobsOf = (site: Records, user: User, workId: string): GenerationJob[] =>
  site.works.jobs.filter(job => job.user_id === user.id && job.work_id === workId).map(viewOf);

const findJob = ({ works }: Records, user: User, id: string): StoredJob =>
  existing(works.jobs.find(one => one.id === id && one.user_id === user.id));

/** The points are taken at once. Who doesn't get a result gets them back. */
export function startJob(site: Records, user: User, quoteId: string): GenerationJob {
  const quote = site.works.quotes.get(quoteId);
  if (quote?.user_id !== user.id) throw notFound();
  if (quote.job_id) return viewOf(findJob(site, user, quote.job_id));
  if (quote.until < Date.now() / 1000) throw new ServiceRefusal("这份报价已过期，请重新获取。", 409);
  const { work_id, version, action, index, prompt, model } = quote.order;
  refuseOldVersion(findWork(site, user, work_id), version);
  // Another one would write in its place, at its price.
  findWriter(site, model.model);
  refuseForcedWords(site, user, prompt);
  spendPoints(site.ledger, user, quote.cost);
  const job: StoredJob = {
    id: randomUUID(),
    work_id,
    action,
    status: "queued",
    version,
    progress: 0,
    error: "",
    result: null,
    applied_at: null,
    user_id: user.id,
    index,
    prompt,
    cost: quote.cost,
    stop: new AbortController(),
  };
  quote.job_id = job.id;
  site.works.jobs.unshift(job);
  void work(site, user, job, quote.order);
  return viewOf(job);
}

/** It goes on whether or not its author's page is open. */
async function work(site: Records, user: User, job: StoredJob, order: Order): Promise<void> {
  const { signal } = job.stop;
  try {
    await pause(jobPace.queuedMs, signal);
    if (signal.aborted) return;
    job.status = "running";
    let last: { points_cost: number } | undefined;
    const writing = write(site, user, job, order, call => (last = call));
    const [content] = await Promise.all([writing, pause(jobPace.runningMs, signal)]);
    if (signal.aborted) return;
    if (last) last.points_cost = job.cost;
    Object.assign(job, { status: "succeeded", progress: 100, result: { content } });
  } catch (error) {
    if (signal.aborted) return;
    job.stop.abort();
    Object.assign(job, { status: "failed", error: failureText(error) });
    bookPoints(site.ledger, user, job.cost, "refund");
  }
}

/** Ends early when the job does. */
const pause = (ms: number, signal: AbortSignal): Promise<void> => setTimeout(ms, undefined, { signal }).catch(() => {});

async function write(
  site: Records,
  user: User,
  job: StoredJob,
  order: Order,
  onCall: Asking["onCall"],
): Promise<GeneratedContent> {
  const { action, index, model, questions, chapters } = order;
  const written: string[] = [];
  const { api } = contextOf(site, user, libraryOf(site, user, "works"), order.work_id, { onCall });
  for (const question of questions) {
    if (job.stop.signal.aborted) return {};
    let isCut = false;
    let letters = 0;
    const answer = await api.chat({
      purpose: "create",
      connectionId: model.id,
      messages: question(written.at(-1)),
      maxTokens: longestAnswers[action] + ROOM_FOR_THOUGHTS,
      signal: job.stop.signal,
      onChunk(delta) {
        letters += delta.length;
        const share = Math.min(letters / longestAnswers[action], 0.9);
        job.progress = Math.round(((written.length + share) / questions.length) * 100);
      },
      onCut: () => (isCut = true),
    });
    if (isCut) throw new Error("模型没有把内容写完，请缩短要求后重试。");
    const text = withoutTitle(answer, chapters[index]?.title);
    if (!text) throw new Error("模型没有返回内容，请重试。");
    written.push(text);
  }
  const text = written.join("\n\n");
  if (action === "outline") return { production: { outline: readOutline(text) } };
  if (action === "plan") return { production: { plan: readPlan(text, chapters.length) } };
  const { title = "", text: before = "" } = chapters[index] ?? {};
  const whole = asChapter(unescaped(text)).replace(GOING_ON, () => `${before.trimEnd()}\n\n`);
  return { chapters: chapters.map((_, place) => (place === index ? { title, text: whole.trim() } : null)) };
}

const notAsAsked = () => new Error("模型没有按要求的格式回答，请重试。");

function readOutline(answer: string): Production["outline"] {
  const planned = recordsOf(listIn(answer)).map(({ title, brief }) => ({
    title: textOf(title).trim(),
    brief: inLines(brief).trim(),
  }));
  const named = planned.filter(({ title }) => title).slice(0, MOST_OUTLINE_ENTRIES);
  if (named.length === 0) throw notAsAsked();
  return named;
}

/** Without the steps that nobody could take, for chapters that the novel doesn't have. */
function readPlan(answer: string, chapters: number): ProductionPlan {
  const steps = recordsOf(listIn(answer)).flatMap(step => {
    const action = generationActions.find(one => one === step.action);
    const [title, instruction] = [textOf(step.title).trim(), textOf(step.instruction).trim()];
    const index = Math.max(Math.floor(numberOf(step.index)), 0);
    const isThere = action === "outline" || action === "plan" || index < chapters;
    return action && title && isThere ? [{ title, instruction, index, action, completed: false }] : [];
  });
  if (steps.length === 0) throw notAsAsked();
  return { summary: textOf(fieldsOf(jsonIn(answer)).summary).trim(), steps };
}

export function cancelJob(site: Records, user: User, id: string): GenerationJob {
  const job = findJob(site, user, id);
  if (job.status === "queued" || job.status === "running") {
    job.status = "cancelled";
    job.stop.abort();
    bookPoints(site.ledger, user, job.cost, "refund");
  }
  return viewOf(job);
}

/**
 * The work's content with the job's result in it. Where the work has moved on, the job says so from then on; its result
 * stays with it, since it has been paid.
 */
export function applyJob(
  site: Records,
  user: User,
  id: string,
  version: number,
): { job: GenerationJob; content: WorkContent } {
  const job = findJob(site, user, id);
  const work = findWork(site, user, job.work_id);
  if (!job.result) throw new Error("这项任务还没有可以采纳的结果。");
  if (job.applied_at) throw new ServiceRefusal("这份结果已经采纳过了。", 409);
  if (version !== work.version || job.version !== work.version) job.status = "conflict";
  refuseOldVersion(work, version);
  refuseOldVersion(work, job.version);
  Object.assign(job, { status: "succeeded", applied_at: unixNow() });
  const { chapters = [], production = {} } = job.result.content;
  const content: WorkContent = { ...work.content, production: { ...work.content.production, ...production } };
  if (chapters.length > 0) content.chapters = work.content.chapters?.map((old, place) => chapters[place] ?? old);
  const plan = content.production?.plan;
  if (plan && job.action !== "plan") {
    const steps = plan.steps.map(step => (isStepOf(job, step) ? { ...step, completed: true } : step));
    content.production = { ...content.production, plan: { ...plan, steps } };
  }
  return { job: viewOf(job), content };
}

const isStepOf = (job: StoredJob, step: ProductionPlan["steps"][number]): boolean =>
  step.action === job.action && step.index === job.index && step.instruction.trim() === job.prompt;
