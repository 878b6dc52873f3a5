import type { GuestScenes, ScenesRead, SharedScene } from "../contract/play";
import { failureText } from "./failures";
import { tick } from "./form-fields";
import { element, fill, html } from "./markup";
import { withoutEmphasis } from "./reply-text";
import { button } from "./world-ui";

export interface SceneOffer extends GuestScenes {
  /** Before this turn a model looks only when it is asked to. */
  from?: number;
  /** Lets a model look through the latest of the first `left` turns, but through none of the first `until`. */
  find(left: number, signal: AbortSignal, until: number): Promise<ScenesRead>;
}

export interface SceneList {
  /** The scenes that are ticked. */
  chosen(): SharedScene[];
  stop(): void;
}

/**
 * Shows the scenes of a story to tick, for somebody who is to remember them. Where a model is connected it finds those in
 * which they took part; what the player has ticked or taken out stays as it is.
 */
export function showScenes(section: Element, offer: SceneOffer, onSearch: (isSearching: boolean) => void): SceneList {
  const { scenes, certain, from = 0, find } = offer;
  const found = new Map(certain.map(scene => [scene.turnId, scene]));
  const rows = scenes.map(({ turnId, name, beginning }) => {
    const label = html`<b translate="no">${name}</b><small translate="no">${withoutEmphasis(beginning)}</small>`;
    return html`<li>${tick("scene", label, found.has(turnId), turnId)}</li>`;
  });
  fill(section, html`<p class="l-scene-search" role="status"></p><ul class="l-scene-list">${rows}</ul>`);
  const status = section.querySelector(".l-scene-search") as HTMLElement;
  // A model begins with the latest.
  (section.querySelector(".l-scene-list") as Element).scrollTop = Number.MAX_SAFE_INTEGER;
  const boxes = [...section.querySelectorAll<HTMLInputElement>("[name=scene]")];
  const byHand = new Set<EventTarget | null>();
  section.addEventListener("change", ({ target }) => byHand.add(target));

  let { left } = offer;
  let search: AbortController | undefined;
  let failure = "";
  const draw = (until = 0) => {
    onSearch(!!search);
    const hadFocus = status.contains(document.activeElement);
    const state = search
      ? html`<span>正在请模型找出你们同场的场景 <bdi dir="ltr" translate="no">${offer.left - left} / ${offer.left - until}</bdi></span>${button("stop", "停止", "", "text")}`
      : html`<span class="${failure && "ui-error"}">${failure || "勾选的场景会成为共同记忆。"}</span>${
          left > 0 && button("find", "请模型接着找", "", "text")
        }${button("all", "全选", "", "text")}`;
    fill(status, state);
    if (hadFocus) status.querySelector("button")?.focus();
  };
  const look = async (until: number) => {
    const { signal } = (search = new AbortController());
    failure = "";
    try {
      while (left > until && !signal.aborted) {
        draw(until);
        const read = await find(left, signal, until);
        left = read.left;
        for (const scene of read.scenes) {
          found.set(scene.turnId, scene);
          const row = !!scene.unseen?.length && boxes.find(({ value }) => value === scene.turnId)?.closest("li");
          if (row) row.append(element(html`<p class="s-note">对方不知道的句子不会带入。</p>`));
        }
        for (const box of boxes) if (!byHand.has(box)) box.checked = found.has(box.value);
      }
    } catch (error) {
      if (!signal.aborted) failure = failureText(error);
    }
    search = undefined;
    draw();
  };
  status.addEventListener("click", ({ target }) => {
    const act = (target as Element).closest<HTMLElement>("[data-act]")?.dataset.act;
    if (act === "stop") search?.abort();
    if (act === "find") void look(0);
    if (act === "all") for (const box of boxes) byHand.add(Object.assign(box, { checked: true }));
  });
  void look(from);
  return {
    chosen: () => boxes.filter(box => box.checked).map(({ value }) => found.get(value) ?? { turnId: value }),
    stop: () => search?.abort(),
  };
}
