import type { Scene, WorkContent, WorkKind } from "../../contract/works";
import { type ComicContent, comics, type MotionComicContent, motionComics } from "../content/comics";
import type { NovelContent } from "../content/novel";
import { novels } from "../content/novels";
import { seaSound } from "../content/sea-sound";
import { type DraftContent, drafts, kindOf } from "../content/workshop";
import { addressOf, type Media } from "../requests/media";
import { createWorkMedia, keepPrivate } from "./work-media";
import { decideOnWork, handInWork, newWork, type StoredJob, type StoredWork, type Works } from "./work-records";

type About = Omit<NovelContent, "chapters">;

/** The works that are there from the beginning. */
export function createWorks(startedAt: number, media: Media): Works {
  const works: Works = {
    drafts: new Map(),
    revisions: new Map(),
    quotes: new Map(),
    jobs: [],
    media: createWorkMedia(),
  };
  const at = (daysAgo: number) => startedAt - Math.round(daysAgo * 86_400);

  function publish(kind: WorkKind, content: WorkContent, about: About): void {
    const work = firstWork(kind, content, about, at(about.daysAgo));
    works.drafts.set(work.id, work);
    const revision = handInWork({ works }, work);
    decideOnWork({ works }, revision, true, "");
    revision.published_at = at(about.daysAgo);
  }
  for (const { chapters, ...about } of novels) publish("novel", { chapters: chaptersOf(chapters) }, about);
  for (const { pages, ...about } of comics) publish("comic", { pages: pagesOf(pages) }, about);
  for (const { scenes, film, subtitles, ...about } of motionComics)
    publish(
      "motion_comic",
      { scenes: scenesOf(scenes, media), rendered_video_url: film, subtitle_url: subtitles },
      about,
    );

  for (const draft of drafts) {
    const { chapters, pages, character_notes, production, version, note = "", source, status } = draft;
    const rows = pages ? { pages: pagesOf(pages) } : { chapters: chaptersOf(chapters ?? []) };
    const work = firstWork(kindOf(draft), { ...rows, character_notes, production }, draft, at(draft.daysAgo));
    Object.assign(work, { version, draft_version: version, status, source });
    works.drafts.set(work.id, work);
    // A private picture is one of the covers, seen by its author alone.
    for (const [address] of [[work.cover], ...(pages ?? [])])
      if (address?.startsWith("/uploads/"))
        keepPrivate(works.media, address, address.replace("/uploads/ip-", "/assets/covers/"), work.owner_id);
    if (status !== "draft") {
      const revision = handInWork({ works }, work);
      if (status === "pending") work.pending_revision_id = revision.id;
      else decideOnWork({ works }, revision, false, note);
    }
    works.jobs.push(...jobsOf(draft, at(draft.daysAgo)));
  }
  return works;
}

const firstWork = (
  kind: WorkKind,
  content: WorkContent,
  { id, author, title, summary, cover = "", language = "zh-Hans", allowDerivatives: allow_derivatives = false }: About,
  at: number,
): StoredWork => newWork(id, author, { kind, title, summary, cover, language, allow_derivatives, content }, at);

const chaptersOf = (chapters: NovelContent["chapters"]) => chapters.map(([title, text]) => ({ title, text }));

const pagesOf = (pages: ComicContent["pages"]) =>
  pages.map(([image_url, caption]) => ({ image_url, caption, prompt: "" }));

const scenesOf = (scenes: MotionComicContent["scenes"], media: Media) =>
  scenes.map(
    ({ caption, picture = "", seconds = 5, camera = "zoom_in", hasSound }, place): Scene => ({
      caption,
      image_url: picture,
      audio_url: hasSound ? addressOf(media, seaSound(seconds, place)) : "",
      video_url: "",
      duration: seconds,
      camera,
    }),
  );

const jobsOf = ({ id, author, jobs = [] }: DraftContent, at: number): StoredJob[] =>
  jobs.map((job, place) => ({
    ...job,
    id: `${id}-job-${place + 1}`,
    work_id: id,
    progress: 100,
    applied_at: job.result ? at - (place + 1) * 3600 : null,
    user_id: author,
    index: 0,
    prompt: "",
    cost: 0,
    stop: new AbortController(),
  }));
