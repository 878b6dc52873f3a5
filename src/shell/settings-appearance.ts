import { choices, type Option, selectField, tick } from "../../kit/form-fields";
import { html } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { redraw } from "../../kit/world-redraw";
import { locales } from "../languages/localize";

const SCALES = [85, 100, 110, 125, 140];

export function showAppearance(page: HTMLElement, { db: { settings } }: PageContext): void {
  const scales = SCALES.map((value): Option => [value, `${value}%`]);
  redraw(
    page,
    html`
      <div class="s-rows">
        ${selectField({ "data-setting": "uiLanguage" }, "界面语言", choices([...locales], settings.uiLanguage))}
        ${selectField({ "data-setting": "fontScale" }, "界面缩放", choices(scales, settings.fontScale))}
        ${tick({ "data-setting": "reduceMotion" }, "减少界面动效", settings.reduceMotion)}
        <p class="s-note">系统的减少动态效果设置也会自动生效。</p>
        ${tick({ "data-setting": "highContrast" }, "增强界面对比度", settings.highContrast)}
        ${tick({ "data-setting": "muted" }, "全局静音", settings.muted)}
      </div>`,
  );
}
