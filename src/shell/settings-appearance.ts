import { fill, html } from "../kit/markup";
import type { PageContext } from "../kit/page-context";
import { locales } from "../languages/localize";
import { pick, tick } from "./settings-fields";

const SCALES = [85, 100, 110, 125, 140];

export function showAppearance(page: HTMLElement, { db: { settings } }: PageContext): void {
  const languages = [...locales].map(([value, label]) => ({ value, label }));
  const scales = SCALES.map(value => ({ value, label: `${value}%` }));
  fill(
    page,
    html`
      <div class="s-grid">
        ${pick("界面语言", languages, settings.uiLanguage, { "data-setting": "uiLanguage" })}
        ${pick("界面缩放", scales, settings.fontScale, { "data-setting": "fontScale" })}
      </div>
      <section>
        ${tick("减少界面动效", settings.reduceMotion, { "data-setting": "reduceMotion" })}
        <p class="s-note">系统的减少动态效果设置也会自动生效。</p>
        ${tick("增强界面对比度", settings.highContrast, { "data-setting": "highContrast" })}
        ${tick("全局静音", settings.muted, { "data-setting": "muted" })}
      </section>`,
  );
}
