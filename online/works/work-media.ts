import { randomBytes } from "node:crypto";
import type { WorkContent } from "../../contract/works";
import { isKeeper, type PeopleRecords, type User } from "../readers/people";
import { published, type StoredWork, type WorkMedia, type WorkRecords } from "./work-records";

type Records = WorkRecords & PeopleRecords;

export const createWorkMedia = (): WorkMedia => ({ files: new Map(), tokens: new Map() });

const TOKEN_SECONDS = 3600;

export function openMedia({ tokens }: WorkMedia, { id }: User): string {
  const now = Date.now() / 1000;
  for (const [token, { until }] of tokens) if (until < now) tokens.delete(token);
  const token = randomBytes(24).toString("base64url");
  tokens.set(token, { userId: id, until: now + TOKEN_SECONDS });
  return token;
}

/** From now on the file opens for this owner under the private address too. */
export function keepPrivate({ files }: WorkMedia, path: string, lies: string, ownerId: string): void {
  const file = files.get(path) ?? { lies, owners: new Set() };
  files.set(path, file);
  file.owners.add(ownerId);
}

/** Gives what a work shows private addresses. It stays the same work, so its version stays too. */
export function hideMedia(media: WorkMedia, work: StoredWork): void {
  const hide = (address: string): string => {
    const name = /^\/assets\/stored\/([\w.]+)$/.exec(address)?.[1];
    if (!name) return address;
    const path = `/uploads/ip-${name}`;
    keepPrivate(media, path, address, work.owner_id);
    return path;
  };
  work.cover = hide(work.cover);
  const { pages, scenes } = work.content;
  if (pages)
    work.content = { ...work.content, pages: pages.map(page => ({ ...page, image_url: hide(page.image_url) })) };
  if (scenes)
    work.content = {
      ...work.content,
      scenes: scenes.map(scene => ({
        ...scene,
        image_url: hide(scene.image_url),
        audio_url: hide(scene.audio_url),
        video_url: hide(scene.video_url),
      })),
    };
}

/** Where a private file lies; nothing for who may not see it. Naming somebody else's file in a work opens nothing. */
export function findPrivateFile(site: Records, path: string, token: string | null): string | undefined {
  const { files, tokens } = site.works.media;
  const file = files.get(path);
  if (!file) return undefined;
  const pass = token ? tokens.get(token) : undefined;
  const user = pass && pass.until > Date.now() / 1000 ? site.people.users.get(pass.userId) : undefined;
  const isPublic = () =>
    published(site).some(one => file.owners.has(one.owner_id) && mediaIn(one.cover, one.content).has(path));
  return (user && (isKeeper(user) || file.owners.has(user.id))) || isPublic() ? file.lies : undefined;
}

function mediaIn(
  cover: string,
  { pages = [], scenes = [], rendered_video_url, subtitle_url }: WorkContent,
): Set<unknown> {
  return new Set([
    cover,
    rendered_video_url,
    subtitle_url,
    ...pages.map(page => page.image_url),
    ...scenes.flatMap(scene => [scene.image_url, scene.audio_url, scene.video_url]),
  ]);
}
