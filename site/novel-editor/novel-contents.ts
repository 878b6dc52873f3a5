import type { OpenedChapter } from "../../contract/novel";
import { element, html } from "../../kit/markup";

export type Contents = ReturnType<typeof createContents>;

/** The list of chapters. The arrow keys go through it, Enter goes on to the text. */
export function createContents(
  list: HTMLElement,
  chapters: OpenedChapter[],
  onChoose: (chapter: OpenedChapter) => void,
  onEnter: () => void,
) {
  let current = 0;
  const row = (at: number) => list.children[at] as HTMLElement;
  const steps = new Map([
    ["ArrowDown", 1],
    ["ArrowUp", -1],
    ["PageDown", 10],
    ["PageUp", -10],
    ["End", Number.POSITIVE_INFINITY],
    ["Home", Number.NEGATIVE_INFINITY],
  ]);

  function choose(at: number): void {
    const chapter = chapters[Math.max(0, Math.min(at, chapters.length - 1))];
    if (chapter && list.ariaDisabled !== "true") onChoose(chapter);
  }

  function add(added: OpenedChapter[]): void {
    for (const { title } of added) {
      const at = list.children.length;
      list.append(
        element(
          html`<li role="option" id="novel-chapter-${at}"><span>${at + 1}</span>　<b translate="no">${title}</b></li>`,
        ),
      );
    }
    // In the sheet, :has() would look through the whole page whenever any text of it changes.
    list.classList.toggle("three-digits", list.children.length > 99);
  }

  add(chapters);
  list.addEventListener("click", event => {
    const chosen = (event.target as Element).closest("li");
    if (chosen) choose([...list.children].indexOf(chosen));
  });
  list.addEventListener("keydown", event => {
    const step = steps.get(event.key);
    if (step === undefined && event.key !== "Enter") return;
    event.preventDefault();
    if (step === undefined) onEnter();
    else choose(current + step);
  });

  return {
    add,
    select(at: number) {
      row(current).ariaSelected = "false";
      current = at;
      row(at).ariaSelected = "true";
      row(at).scrollIntoView({ block: "nearest" });
      list.setAttribute("aria-activedescendant", row(at).id);
    },
    rename(at: number, title: string) {
      (row(at).querySelector("b") as HTMLElement).textContent = title;
    },
    /** Shows whether a rewritten text waits there. */
    mark(at: number, isRevised: boolean) {
      row(at).querySelector("i")?.remove();
      if (isRevised) row(at).append(element(html`<i>修订</i>`));
    },
    setDisabled(isDisabled: boolean) {
      list.ariaDisabled = String(isDisabled);
    },
    focus: () => list.focus(),
  };
}
