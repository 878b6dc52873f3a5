import { type CSSProperties, useState } from "react";
import {
  type Capabilities,
  type GenerationAction,
  type GenerationJob,
  generationActions,
  type JobStatus,
  type PlanStep,
  type ProductionPlan,
} from "../../contract/works";
import { Button, TextButton } from "../controls/pieces";
import { workshopText } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { jobActionLabel, jobMediaType } from "../works/creative-work";
import type { DeskProps } from "./desk-props";
import { isUnderWay, pendingCandidate } from "./desk-rows";
import type { DeskChapters } from "./desk-state";

/** What the author wants of models. */
export interface Wishes {
  /** Beyond a chapter's goal. */
  directorInstruction: string;
  /** By type, such as "text". Without one, the page's own is taken. */
  chosenModels: Record<string, string>;
}

export type Assistant = ReturnType<typeof useAssistant>;

/** Models that work for the desk, one task at a time, until its result has been taken or set aside. */
export function useAssistant(page: DeskProps, { row, current, brief }: DeskChapters, wishes: Wishes) {
  const { work, jobs = [], capabilities, busy, locked, onGenerate } = page;
  const { directorInstruction, chosenModels } = wishes;
  const [setAsideJobs, setSetAsideJobs] = useState<string[]>([]);
  const isWorking = jobs.some(isUnderWay);
  const candidate = pendingCandidate(jobs, work.version, setAsideJobs);
  const generationLocked = busy || locked || isWorking || !!candidate;

  function requestGeneration(action: GenerationAction, index: number, prompt: string): void {
    if (generationLocked || !generationActions.includes(action)) return;
    onGenerate(action, index, prompt, chosenModels[jobMediaType(action) ?? ""] || undefined);
  }

  /** Nothing when there is too little to go by. */
  function questionFor(action: GenerationAction): [index: number, prompt: string] | undefined {
    const wish = directorInstruction.trim() && directorInstruction;
    if (action === "draft") return row && (wish || brief.trim()) ? [current, wish || brief] : undefined;
    if (action === "polish") return row?.text.trim() ? [current, wish] : undefined;
    return [0, action === "outline" ? wish || work.summary || work.title : wish];
  }

  return {
    isWorking,
    candidate,
    setAside: (job: GenerationJob) => setSetAsideJobs([...setAsideJobs, job.id]),
    generationLocked,
    requestGeneration,
    /** Nothing when it can't be asked now. */
    asker(action: GenerationAction): (() => void) | undefined {
      const question = questionFor(action);
      return generationLocked || !capabilities?.text || !question
        ? undefined
        : () => requestGeneration(action, ...question);
    },
  };
}

const askLabels: Record<GenerationAction, string> = {
  draft: "AI 起草当前章节",
  polish: "AI 润色当前章节",
  outline: "生成章节大纲",
  plan: "生成 AI 制作方案",
};

interface AskParts {
  assistant: Assistant;
  action: GenerationAction;
  className?: string;
}

/** Asks what it would cost to let a model do something for the work. */
export function AskButton({ assistant, action, className = "" }: AskParts) {
  const ask = assistant.asker(action);
  return (
    <Button className={className} disabled={!ask} onClick={ask}>
      {workshopText(askLabels[action])}
    </Button>
  );
}

interface DirectorParts {
  page: DeskProps;
  assistant: Assistant;
  wishes: Wishes;
  onWish(wishes: Wishes): void;
}

export function DirectorPanel({ page, assistant, wishes, onWish }: DirectorParts) {
  const { work, capabilities = {}, locked } = page;
  const { plan } = work.content.production ?? {};
  return (
    <>
      <h2>{workshopText("AI 助手")}</h2>
      <p className="l-muted">{workshopText("先报价，生成结果预览后由你确认采纳。")}</p>
      <ModelSelect
        type="text"
        capabilities={capabilities}
        value={wishes.chosenModels.text}
        onChange={text => onWish({ ...wishes, chosenModels: { ...wishes.chosenModels, text } })}
        disabled={locked}
      />
      <textarea
        className="ui-sheet"
        style={{ "--rows": 4 } as CSSProperties}
        dir="auto"
        aria-label={workshopText("导演指令")}
        placeholder={workshopText("说明这次想要的情绪、风格或修改方向…")}
        readOnly={locked}
        value={wishes.directorInstruction}
        onChange={({ target }) => onWish({ ...wishes, directorInstruction: target.value })}
      />
      <div className="lpb-asks">
        {(["draft", "polish", "outline", "plan"] as const).map(action => (
          <AskButton key={action} assistant={assistant} action={action} className="small" />
        ))}
      </div>
      {assistant.isWorking && (
        <p className="l-muted" role="status">
          {workshopText("当前任务进行中，完成后预览结果再继续生成。")}
        </p>
      )}
      {capabilities.image_reason && (
        <p className="l-muted" dir="auto">
          {capabilities.image_reason}
        </p>
      )}
      {plan && (
        <AiPlan
          plan={{ ...plan, steps: plan.steps.filter(({ action }) => generationActions.includes(action)) }}
          onRun={({ action, index, instruction }) => assistant.requestGeneration(action, index, instruction)}
          busy={assistant.generationLocked}
        />
      )}
      <DeskJobs page={page} />
    </>
  );
}

export const DeskJobs = ({ page }: { page: DeskProps }) => (
  <JobList jobs={page.jobs ?? []} onPreview={page.onJobPreview} onCancel={page.onCancelJob} busy={page.busy} />
);

interface PlanParts {
  plan?: ProductionPlan;
  /** Without it the plan is only shown. */
  onRun?(step: PlanStep): void;
  busy?: boolean;
}

/** What a model proposes to do next. */
export function AiPlan({ plan, onRun, busy }: PlanParts) {
  if (!plan) return null;
  return (
    <section className="lpb-plan">
      <h3>{workshopText("AI 制作方案")}</h3>
      <p dir="auto">{plan.summary}</p>
      <ol>
        {plan.steps.map((step, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a step is its place
          <li key={place} className={step.completed ? "done" : undefined}>
            <b dir="auto">
              {place + 1}. {step.title}
            </b>
            <p dir="auto">{step.instruction}</p>
            <small>
              {workshopText("目标：")}
              {step.index + 1}
            </small>
            {onRun && (
              <TextButton disabled={busy || step.completed} onClick={() => onRun(step)}>
                {workshopText(step.completed ? "已完成" : "执行这一步 · 先报价")}
              </TextButton>
            )}
          </li>
        ))}
      </ol>
    </section>
  );
}

const modelLabels = { text: "文本模型", image: "图像模型", voice: "配音模型" };

interface ModelParts {
  type: keyof typeof modelLabels;
  capabilities: Partial<Capabilities>;
  value?: string;
  onChange(model: string): void;
  disabled?: boolean;
}

export function ModelSelect({ type, capabilities, value, onChange, disabled = false }: ModelParts) {
  const usual = capabilities.models?.[type] ?? "";
  const options = capabilities.model_options?.[type] ?? [];
  return (
    <label className="lpb-model">
      {workshopText(modelLabels[type])}
      <select value={value || usual} disabled={disabled} onChange={event => onChange(event.target.value)}>
        <option value={usual}>{usual || workshopText("尚未配置")}</option>
        {options
          .filter(({ model }) => model !== usual)
          .map(({ model, label }) => (
            <option key={model} value={model}>
              {label || model}
            </option>
          ))}
      </select>
    </label>
  );
}

const statusClasses: Partial<Record<JobStatus, string>> = {
  running: "running",
  succeeded: "done",
  failed: "failed",
  conflict: "failed",
};

interface JobParts {
  title?: string;
  jobs: GenerationJob[];
  onPreview(job: GenerationJob): void;
  onCancel(job: GenerationJob): void;
  busy: boolean;
}

export function JobList({ title = workshopText("制作任务"), jobs, onPreview, onCancel, busy }: JobParts) {
  const { t } = useLanguage();
  return (
    <section className="lpb-jobs">
      <h3>{title}</h3>
      {jobs.length === 0 && <p className="l-muted">{workshopText("还没有制作任务")}</p>}
      <ul>
        {jobs.map(job => {
          const status = t(`ip.job.${job.status}`);
          const progress = job.progress ?? 0;
          return (
            <li key={job.id}>
              <b>{jobActionLabel(job.action, t)}</b>
              <span className={`of-status ${statusClasses[job.status] ?? ""}`}>{status}</span>
              {isUnderWay(job) && (
                <TextButton disabled={busy} onClick={() => onCancel(job)}>
                  {t("ip.action.cancel")}
                </TextButton>
              )}
              {/* A result has been paid for, also when the work had moved on before it was taken. */}
              {job.result && (
                <TextButton onClick={() => onPreview(job)}>
                  {t(job.applied_at ? "ip.action.preview" : "ip.action.apply")}
                </TextButton>
              )}
              <div
                className="ui-tide"
                role="progressbar"
                aria-label={status}
                aria-valuenow={progress}
                style={{ "--done": `${progress}%` } as CSSProperties}
              />
              {job.error && (
                <p className="ui-error" role="alert" dir="auto">
                  {job.error}
                </p>
              )}
            </li>
          );
        })}
      </ul>
    </section>
  );
}
