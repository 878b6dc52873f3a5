import type { Book, Save } from "../../contract/library";
import { showInDialog } from "../../kit/dialogs";
import { html, type Markup, nothing } from "../../kit/markup";
import { pictureAddress } from "../../kit/picture-address";
import { dialog, mediaUrl } from "../../kit/world-ui";
import { nodeAt } from "../../story/world-engine";

type Kind = "image" | "video";

/** The picture at the head of a story, with one of its own for narrow windows; nothing when the book has none. */
export function sceneArtwork(book: Book): Markup {
  const wide = mediaOf(book, book.sceneArt, "image");
  const narrow = mediaOf(book, book.sceneArtMobile, "image");
  if (!wide && !narrow) return nothing;
  return html`<picture class="wr-scene">${
    wide && narrow && wide !== narrow && html`<source media="(max-width: 820px)" srcset="${narrow}">`
  }<img src="${wide || narrow}" alt="" decoding="async"></picture>`;
}

/** Plays a book's cover as a short film. */
export function playMotionCover(book: Book): void {
  const address = mediaOf(book, book.motionCover, "video");
  if (!address) throw new Error("此作品没有动态封面。");
  const box = dialog(
    "动态封面",
    html`<video class="wr-motion" controls playsinline muted preload="metadata" aria-label="${book.title}"></video>`,
  );
  const video = box.querySelector("video") as HTMLVideoElement;
  video.muted = true;
  video.addEventListener("error", () => {
    video.remove();
    showInDialog(box, "动态封面无法播放。");
  });
  video.src = address;
  // The browser may refuse to start by itself; the controls remain.
  video.play().catch(() => {});
  box.addEventListener("close", () => {
    video.pause();
    video.removeAttribute("src");
    video.load();
  });
}

/** The address of an asset that the book names, when it is of that kind and may be shown. */
function mediaOf(book: Book, assetId: string | undefined, kind: Kind): string {
  const asset = assetId ? book.assets?.find(one => one.id === assetId && one.type.startsWith(`${kind}/`)) : undefined;
  return pictureAddress(mediaUrl(asset?.data, kind));
}

export function nodeMedia(save: Save): Markup {
  const { assets = [] } = save.book;
  return html`${(nodeAt(save).media ?? []).map(id => {
    const asset = assets.find(one => one.id === id);
    const address = pictureAddress(mediaUrl(asset?.data, "image|audio|video"));
    if (!asset || !address) return "";
    if (asset.type.startsWith("video/"))
      return html`<video controls preload="none" playsinline src="${address}"></video>`;
    if (asset.type.startsWith("image/")) return html`<img src="${address}" alt="${asset.name}" decoding="async">`;
    return asset.type.startsWith("audio/") && html`<audio controls preload="none" src="${address}"></audio>`;
  })}`;
}
