/**
 * Creative works: novels, comics and motion comics, as the pages that write, show and review them and the online service
 * say them to each other. Times are unix seconds. A media address is a path of this site; one under "/uploads/ip-" is
 * private, and needs the token that the capabilities bring.
 *
 * What pages do with these records stands in `site/works/`; its `creative-work.ts` says where.
 */

import { uiLanguages } from "./languages";

export type WorkKind = "novel" | "comic" | "motion_comic";

/** The languages in which a work can be written, which are those of the interface. */
export const workLanguageCodes: string[] = uiLanguages.map(({ code }) => code);

export type WorkStatus = "draft" | "pending" | "published" | "rejected";

export interface CreativeWork {
  id: string;
  kind: WorkKind;
  title: string;
  summary: string;
  /** A media address, or empty. */
  cover: string;
  /** One of `workLanguageCodes`. */
  language: string;
  /** Others may adapt it if they name its author. */
  allow_derivatives: boolean;
  content: WorkContent;
  /** Rises with every change that the service has stored. Who saves, submits or applies names the one they began with. */
  version: number;
  /** Always the same as `version`. */
  draft_version: number;
  status: WorkStatus;
  /** What the last review said; empty when there is nothing to say. */
  review_note: string;
  /** Set while a revision waits for its review. */
  pending_revision_id: string | null;
  /** Set while a revision is public, whatever has become of the draft since. */
  published_revision_id: string | null;
  source?: WorkSource;
  created_at: number;
  updated_at: number;
}

/** What `PUT /ip/works/<id>` takes, and what a browser keeps of a work that isn't saved. */
export type WorkFields = Pick<
  CreativeWork,
  "version" | "title" | "summary" | "cover" | "language" | "allow_derivatives" | "content"
>;

/** Where a work comes from. Of several stations the oldest comes first. */
export interface WorkSource {
  /** "original" for a work of its own. */
  type: string;
  title: string;
  attribution: { title: string; author_name: string }[];
  /** The revision that was adapted. */
  revision_id?: string;
  /** The source as it was then. Only the work's owner gets it. */
  snapshot?: { content: WorkContent };
}

/** Which list of rows there is follows from the work's kind. */
export interface WorkContent {
  chapters?: Chapter[];
  pages?: ComicPage[];
  scenes?: Scene[];
  /** Of a motion comic: the film made of its scenes, and its subtitles. */
  rendered_video_url?: string;
  subtitle_url?: string;
  /** Notes for whoever writes on, people or models. */
  character_notes?: string;
  style_bible?: string;
  production?: Production;
}

export interface Chapter {
  title: string;
  /** Paragraphs are parted by a blank line. */
  text: string;
}

export interface ComicPage {
  caption: string;
  image_url: string;
  /** What the picture was painted from. */
  prompt: string;
}

export interface Scene {
  caption: string;
  image_url: string;
  audio_url: string;
  video_url: string;
  /** Seconds, 2 to 60. */
  duration: number;
  camera: CameraMove;
}

export const cameraMoves = ["still", "zoom_in", "zoom_out", "pan_left", "pan_right"] as const;
export type CameraMove = (typeof cameraMoves)[number];

export type WorkRow = Chapter | ComicPage | Scene;

/** How a work is made. Readers never get it. Maps go by the row's place, written as text. */
export interface Production {
  outline?: OutlineEntry[];
  /** What each chapter is to tell. */
  chapter_briefs?: Record<string, string>;
  /** Where cards lie on the canvas. Without a point they lie in their row's place of the grid. */
  positions?: Record<string, CanvasPoint>;
  plan?: ProductionPlan;
}

/** A chapter that is planned. */
export interface OutlineEntry {
  title: string;
  brief: string;
}

export const MOST_OUTLINE_ENTRIES = 12;

export interface CanvasPoint {
  x: number;
  y: number;
}

export interface ProductionPlan {
  summary: string;
  steps: PlanStep[];
}

export interface PlanStep {
  title: string;
  instruction: string;
  /** The row that it is about. */
  index: number;
  action: GenerationAction;
  completed: boolean;
}

// the shelves that everybody sees

/** "/ip/catalog" answers {items, total}, 20 to a page. */
export type CatalogueItem = Pick<CreativeWork, "id" | "title" | "summary" | "cover"> & { author_name: string };

export const CATALOGUE_PAGE = 20;

/** "/ip/catalog/<id>" answers {work}: the revision that is public, without how it was made. */
export interface PublicWork
  extends Pick<
    CreativeWork,
    "id" | "kind" | "title" | "summary" | "cover" | "language" | "allow_derivatives" | "content" | "source"
  > {
  owner_id: string;
  author_name: string;
  published_at: number;
  revision_id: string;
  published_revision_id: string;
}

// what models do for authors

export const generationActions = ["plan", "outline", "draft", "polish"] as const;
export type GenerationAction = (typeof generationActions)[number];

/** "/ip/generation/capabilities". */
export interface Capabilities {
  text: boolean;
  image: boolean;
  voice: boolean;
  render: boolean;
  /** Why pictures can't be made. */
  image_reason?: string;
  /** Opens the private pictures of works, and nothing else. It lasts an hour. */
  media_token: string;
  /** By type, such as "text": the model that answers when none is chosen. */
  models: Record<string, string>;
  model_options: Record<string, { model: string; label: string }[]>;
}

/** What "/ip/generation/quote" takes. */
export interface QuoteRequest {
  work_id: string;
  version: number;
  action: GenerationAction;
  /** The row that it is about. */
  index: number;
  prompt: string;
  model?: string;
}

/** What a job will cost. It reserves nothing, and holds for ten minutes. */
export interface Quote {
  quote_id: string;
  action: GenerationAction;
  cost: number;
  unit: string;
  model: string;
}

export type JobStatus = "queued" | "running" | "succeeded" | "failed" | "cancelled" | "conflict";

/** "/ip/generation/jobs" answers {items}, the newest first. Started, cancelled and applied, a job comes back as {job}. */
export interface GenerationJob {
  id: string;
  work_id: string;
  action: GenerationAction;
  status: JobStatus;
  /** Of the work that it was made from. */
  version: number;
  /** 0 to 100. */
  progress: number;
  error: string;
  /** Only when it has succeeded. */
  result: { content: GeneratedContent } | null;
  /** When it was taken into the work. */
  applied_at: number | null;
}

/** As many chapters as there were, but only the generated one is there. A plan or an outline lies in `production`. */
export interface GeneratedContent {
  chapters?: (Chapter | null)[];
  production?: Production;
}

// bringing works in

/** "/ip/import-file" answers {preview}. */
export interface ImportPreview {
  filename: string;
  title: string;
  content: { chapters: Chapter[] };
  stats: { characters: number };
  warnings: string[];
}

/** The largest manuscript that can be brought in. */
export const MAX_IMPORT_BYTES = 2 * 1024 * 1024;
export const MOST_CHAPTERS = 500;
export const MOST_TITLE_LETTERS = 160;
export const MOST_CHAPTER_TITLE_LETTERS = 150;

/** "/ip/sources": what the reader may make novels of, and whose licence is theirs to give. */
export interface WorkSources {
  apps: (SourceWorld & { name: string; allow_derivatives: boolean })[];
  archives: SourceSave[];
  conversations: SourceSave[];
}

interface SourceWorld {
  app_id: string;
  source_type: "interactive";
  char_card: 0;
}

export interface SourceSave extends SourceWorld {
  id: string;
  title: string;
  app_name: string;
  /** The world is open to adaptation, or the reader's own. */
  can_import: boolean;
}

// reviews

/** "/ip/reviews" answers {items}. */
export interface WorkReview {
  revision_id: string;
  work_id: string;
  kind: WorkKind;
  title: string;
  author_name: string;
  version: number;
  /** Frozen when it was handed in. */
  snapshot: Pick<CreativeWork, "content" | "language" | "source">;
}

/** "/ip/interactive-reviews" answers {items}. */
export interface WorldReview {
  revision_id: string;
  title: string;
  author_name: string;
  version: number;
  snapshot: {
    app: {
      app_id: string;
      summary: string;
      description: string;
      char_card: 0 | 1;
      source_type: "interactive" | "character";
    };
    config: Record<string, unknown>;
  };
}

export type ReviewAction = "approve" | "reject";

export const MOST_REVIEW_LETTERS = 1500;
