import type { NovelRequest, OpenedChapter } from "../../contract/novel";
import { fill, html } from "../../kit/markup";

export type Gallery = ReturnType<typeof createGallery>;

/** The illustrations of a chapter, fetched one after another while they are unfolded. */
export function createGallery(
  area: HTMLDetailsElement,
  request: NovelRequest,
  parts: { onChange(): void; onFailure(error: unknown): void },
) {
  let chapter: OpenedChapter | null = null;
  /** Raised whenever the pictures that are being fetched are no longer wanted. */
  let round = 0;

  async function unfold({ illustrations }: OpenedChapter): Promise<void> {
    const own = ++round;
    const rows = illustrations.map(
      ({ name, included }, at) => html`
        <label>
          <span><input type="checkbox" data-at="${at}" ${included && "checked"}><span>收录「${name}」</span></span>
          <img alt="" hidden>
        </label>`,
    );
    fill(area.querySelector("div") as HTMLElement, html`${rows}`);
    const images = area.querySelectorAll("img");
    for (const [at, { turnId, id }] of illustrations.entries())
      try {
        const { url } = (await request({ action: "image", turnId, id })) as { url: string };
        if (own !== round) return;
        Object.assign(images[at] ?? {}, { src: url, hidden: false });
      } catch (error) {
        if (own !== round) return;
        parts.onFailure(error);
      }
  }

  area.addEventListener("toggle", () => {
    if (area.open && chapter) void unfold(chapter);
    else round++;
  });
  area.addEventListener("change", event => {
    const box = event.target as HTMLInputElement;
    const image = chapter?.illustrations[Number(box.dataset.at)];
    if (!chapter || !image) return;
    image.included = box.checked;
    chapter.imageCount = chapter.illustrations.filter(one => one.included).length;
    parts.onChange();
  });

  return {
    show(next: OpenedChapter) {
      round++;
      chapter = next;
      area.open = false;
      area.hidden = next.illustrations.length === 0;
      fill(area, html`<summary>选择本章插图（${next.illustrations.length}）</summary><div></div>`);
    },
    setDisabled(isDisabled: boolean) {
      area.inert = isDisabled;
    },
    stop() {
      round++;
    },
  };
}
