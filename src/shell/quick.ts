import { focusPage } from "../../kit/dialogs";
import { icon } from "../../kit/icons";
import { element, fill, html, onSearch } from "../../kit/markup";
import type { PageContext, PageKey } from "../../kit/page-context";
import { speak } from "../../kit/speak";
import { displayLabel } from "../languages/localize";
import type { Page } from "./area";

interface QuickParts {
  ctx: PageContext;
  pages: Page[];
  navigate(key: PageKey): void;
  go(key: PageKey): void;
}

interface Place {
  label: string;
  glyph: string;
  open(): unknown;
}

/** A small dialog that leads anywhere in the window, filtered while the user types. */
export function quick(parts: QuickParts): void {
  const { ctx } = parts;
  const places = listPlaces(parts);
  const body = element(html`
    <div class="l-quick">
      <input type="search" aria-label="查找入口" placeholder="查找模块或设置" autocomplete="off" spellcheck="false">
      <div class="l-list"></div>
    </div>`);
  const field = body.querySelector("input") as HTMLInputElement;
  const list = body.querySelector(".l-list") as HTMLElement;

  const draw = () => {
    const query = field.value.trim().toLocaleLowerCase();
    const found = places.filter(({ label }) =>
      [label, displayLabel(label)].some(text => text.toLocaleLowerCase().includes(query)),
    );
    const rows = found.map(
      ({ label, glyph }) => html`
        <button type="button" class="l-choice" data-place="${label}">
          ${icon(glyph, 17)}<span>${label}</span>${icon("chevron-right", 14)}
        </button>`,
    );
    fill(list, rows.length > 0 ? html`${rows}` : html`<p class="l-muted">没有匹配的入口</p>`);
  };
  draw();

  const dialog = ctx.modal({ title: "快速前往", body, cancelLabel: "" });
  onSearch(field, draw);
  list.addEventListener("click", event => {
    const chosen = (event.target as Element).closest<HTMLElement>(".l-choice")?.dataset.place;
    if (!chosen) return;
    dialog.close();
    const opened = places.find(({ label }) => label === chosen)?.open();
    // The screen reader Orca is still busy with the dialog that has closed, and doesn't name the next one.
    if (opened instanceof HTMLDialogElement) speak(displayLabel(chosen));
  });
  dialog.addEventListener("keydown", event => moveByKey(event, field, list));
}

function listPlaces({ ctx, pages, navigate, go }: QuickParts): Place[] {
  const enter = (show: () => void) => () => {
    show();
    focusPage();
  };
  return [
    ...pages.map(({ key, label }) => ({ label, glyph: key, open: enter(() => navigate(key)) })),
    { label: "本地世界书工具", glyph: "create", open: enter(() => go("create")) },
    { label: "模型连接", glyph: "model", open: () => ctx.openSettings("models") },
    { label: "导入世界书", glyph: "download", open: () => ctx.importWorld() },
    { label: "备份与恢复", glyph: "folder", open: () => ctx.openSettings("data") },
  ];
}

function moveByKey(event: KeyboardEvent, field: HTMLElement, list: HTMLElement): void {
  const choices = [...list.querySelectorAll<HTMLElement>(".l-choice")];
  if (choices.length === 0) return;
  const at = choices.indexOf(document.activeElement as HTMLElement);
  if (event.key === "Enter" && event.target === field) choices[0]?.click();
  else if (event.key === "ArrowDown") choices[(at + 1) % choices.length]?.focus();
  else if (event.key === "ArrowUp") choices.at(Math.max(at, 0) - 1)?.focus();
  else return;
  event.preventDefault();
}
