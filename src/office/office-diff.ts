import { html, type Markup } from "../../kit/markup";

/** What differs between two texts, as one block between a common beginning and a common end. */
export function showDiff(before: string, after: string): Markup {
  const [old, next] = [before.split("\n"), after.split("\n")];
  const most = Math.min(old.length, next.length);
  let head = 0;
  while (head < most && old[head] === next[head]) head++;
  let tail = 0;
  while (tail < most - head && old.at(-1 - tail) === next.at(-1 - tail)) tail++;
  if (head === old.length && head === next.length) return html`<p class="l-muted">两个版本的正文相同。</p>`;
  const block = (lines: string[]) => {
    const text = lines.slice(head, lines.length - tail).join("\n");
    return text ? html`<pre translate="no">${text}</pre>` : html`<p class="l-muted">（无）</p>`;
  };
  return html`<p class="l-muted">共同前文 ${head} 行 · 共同后文 ${tail} 行</p>
    <div class="of-diff">
      <section class="old"><h3>原版本</h3>${block(old)}</section>
      <section class="new"><h3>新版本</h3>${block(next)}</section>
    </div>`;
}
