import type { ReactNode } from "react";
import type { Capabilities, CreativeWork, GenerationAction, GenerationJob } from "../../contract/works";

/*
 * The production desk: the whole window in which an author writes a novel and arranges, plans and generates its chapters.
 *
 * The page around it owns the work: it loads and saves it, keeps drafts of what isn't saved, asks for quotes, follows the
 * jobs and takes results in. The desk draws and edits. It owns views, ticked rows, undo, the canvas and what is asked of the
 * assistant, sends no request, and hands every change of the content to the page, which shows it the new work at once.
 *
 *     desk-frame.tsx      DeskRoute, which the page mounts: bar, chapters, stage, panels
 *     desk-state.ts       what the desk knows and does
 *     desk-history.ts     undo and redo
 *     desk-rows.ts        chapters added, doubled, removed and moved, with the selection that follows them
 *     desk-outline.ts     planned chapters become real ones
 *     text-places.ts      where an author was in a text that they have left for another
 *     desk-assistant.tsx  what models are asked; AiPlan and JobList, which the page shows too
 */

export interface DeskProps {
  work: CreativeWork;
  /** Leaves the desk, after a question where something isn't saved. */
  onBack(): void;
  /**
   * The content has been changed here. The page shows it in the same turn, as the very record that it got: records that are
   * still the same are neither drawn nor compared again. A save keeps it too, and takes only version, status and dates from
   * the answer. A step back or forth is a whole state of the work, from which nothing is left out.
   */
  onChange(changes: Pick<CreativeWork, "content">, isStep?: boolean): void;
  /** The place of the chapter that is open. The page keeps it for its own form. */
  selected: number;
  onSelect(index: number): void;
  /** Something is under way that the page does one at a time, such as a save or a quote. One can write on meanwhile. */
  busy: boolean;
  /** The page is about to replace or hand in the text (loading, importing, applying, submitting): nothing can be changed. */
  locked: boolean;
  /** Something isn't saved. */
  dirty: boolean;
  onSave(): void;
  /** Opens the whole work to read. */
  onPreview(): void;
  /** Asks what it costs. Nothing is generated before the author has agreed. */
  onGenerate(action: GenerationAction, index: number, prompt: string, model?: string): void;
  capabilities?: Partial<Capabilities>;
  /** Of this work, the newest first. */
  jobs?: GenerationJob[];
  /** Opens a job's result, from where it can be taken. */
  onJobPreview(job: GenerationJob): void;
  onCancelJob(job: GenerationJob): void;
  /** What the page says. It hangs over the text. */
  notices?: ReactNode;
  /** The page's own form for the work, which the desk shows as "项目与发布". */
  children?: ReactNode;
  /** Something in this form waits for the author. */
  beginsWithProject?: boolean;
}
