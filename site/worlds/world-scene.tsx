import { memo, useId } from "react";
import { type WorldLooks, worldPaletteFor } from "./world-palette";

/** A night landscape in the world's colours, where it has no picture or none has arrived yet. */
export const WorldScene = memo(function WorldScene({ app, portal = false }: { app: WorldLooks; portal?: boolean }) {
  const key = useId();
  return (
    <svg
      className="l-world-scene"
      viewBox="0 0 600 760"
      preserveAspectRatio="xMidYMid slice"
      aria-hidden="true"
      // A shelf has dozens of them, and read as a whole they are drawn in a fraction of the time.
      // biome-ignore lint/security/noDangerouslySetInnerHtml: a drawing of our own
      dangerouslySetInnerHTML={{ __html: drawScene(app, portal, key) }}
    />
  );
});

function drawScene(app: WorldLooks, portal: boolean, key: string): string {
  const { id, accent, sky, land, seed } = worldPaletteFor(app);
  const isAstral = id === "astral";
  return `
    <defs>
      <linearGradient id="${key}sky" x2="0" y2="1">
        <stop stop-color="${sky}"/><stop offset="1" stop-color="#090f19"/>
      </linearGradient>
      <radialGradient id="${key}glow">
        <stop stop-color="${accent}" stop-opacity=".18"/><stop offset="1" stop-color="${accent}" stop-opacity="0"/>
      </radialGradient>
    </defs>
    <path d="M0 0h600v760H0z" fill="url(#${key}sky)"/>
    <circle cx="360" cy="210" r="280" fill="url(#${key}glow)"/>
    <g fill="none" stroke="${accent}" stroke-linecap="round">${drawStars(seed)}</g>
    <circle cx="${isAstral ? 385 : 360}" cy="200" r="${isAstral ? 75 : 39}" fill="${accent}" opacity=".18"/>
    <g fill="none" stroke="${accent}">
      <circle cx="360" cy="200" r="45" opacity=".35"/>
      ${isAstral ? '<ellipse cx="385" cy="200" rx="120" ry="23" transform="rotate(-28 385 200)" opacity=".55"/>' : ""}
    </g>
    <path d="M0 420 70 380l62 28 96-90 74 66 58-32 92 74 68-44 80 46v332H0z" fill="${land}" opacity=".45"/>
    <path d="M0 520 92 452l58 30 86-50 90-27 84 71 62-30 128 82v232H0z" fill="${land}" opacity=".8"/>
    <path d="M0 610 110 556l92 26 118-62 96 54 74-20 110 66v140H0z" fill="#0c1923"/>
    <g fill="none" stroke="${accent}">
      <path d="M300 760c-40-44 60-66 26-106s-74-38-30-74 20-36 8-52" stroke-width="3" opacity=".28"/>
      <path d="M92 280h16m-8-8v16M512 390h16m-8-8v16" opacity=".1"/>
      ${portal ? GATE : '<path d="M24 52V24h28M548 24h28v28M576 708v28h-28M52 736H24v-28" opacity=".25"/>'}
    </g>`;
}

const GATE = `
  <path d="M222 680V470c0-104 156-104 156 0v210" stroke-width="2" opacity=".65"/>
  <path d="M240 680V476c0-80 120-80 120 0v204" opacity=".25"/>
  <path d="M204 680h192M192 694h216" opacity=".65"/>
  <path d="M300 366v14m-7-7h14M206 540v10m188-10v10" opacity=".6"/>`;

/** Each star is a dot of a line. Those that shine alike share one. */
function drawStars(seed: number): string {
  const lines = new Map<string, string>();
  for (let star = 0; star < 24; star++) {
    const x = 28 + (((seed >>> (star % 16)) + 79 * star) % 545);
    const y = 24 + ((71 * star + (seed % 43)) % 480);
    const light = `stroke-width="${star % 6 ? 2 : 3.6}" opacity="${(0.2 + 0.15 * (star % 4)).toFixed(2)}"`;
    lines.set(light, `${lines.get(light) ?? ""}M${x} ${y}h0`);
  }
  return [...lines].map(([light, dots]) => `<path d="${dots}" ${light}/>`).join("");
}
