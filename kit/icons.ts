import { type Markup, nothing, trusted } from "./markup";

/** Arrows point along the line of reading, so they turn round where it runs from right to left. */
const along = (shapes: string): string => `<g class="ui-along">${shapes}</g>`;

/**
 * Outlines on a canvas of 24 by 24 units. Most are from Lucide (ISC licence); `worlds`, `bonds`, `needle`, `portal`
 * and `spark` are our own.
 */
const DRAWINGS = new Map([
  [
    "bot",
    '<rect x="4" y="8" width="16" height="12" rx="2"/><path d="M12 8V4"/><path d="M9.5 4h5"/><path d="M9 12.5v.5"/><path d="M15 12.5v.5"/><path d="M9.5 16.5h5"/>',
  ],
  [
    "file",
    '<path d="M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.704.706l3.588 3.588A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2z"/><path d="M14 2v5a1 1 0 0 0 1 1h5"/><path d="M16 13H8"/><path d="M16 17H8"/>',
  ],
  [
    "puzzle",
    '<path d="M15.39 4.39a1 1 0 0 0 1.68-.474 2.5 2.5 0 1 1 3.014 3.015 1 1 0 0 0-.474 1.68l1.683 1.682a2.414 2.414 0 0 1 0 3.414L19.61 15.39a1 1 0 0 1-1.68-.474 2.5 2.5 0 1 0-3.014 3.015 1 1 0 0 1 .474 1.68l-1.683 1.682a2.414 2.414 0 0 1-3.414 0L8.61 19.61a1 1 0 0 0-1.68.474 2.5 2.5 0 1 1-3.014-3.015 1 1 0 0 0 .474-1.68l-1.683-1.682a2.414 2.414 0 0 1 0-3.414L4.39 8.61a1 1 0 0 1 1.68.474 2.5 2.5 0 1 0 3.014-3.015 1 1 0 0 1-.474-1.68l1.683-1.682a2.414 2.414 0 0 1 3.414 0z"/>',
  ],
  ["user", '<path d="M19 21v-2a4 4 0 0 0-4-4H9a4 4 0 0 0-4 4v2"/><circle cx="12" cy="7" r="4"/>'],
  [
    "users",
    '<path d="M16 21v-2a4 4 0 0 0-4-4H6a4 4 0 0 0-4 4v2"/><path d="M16 3.128a4 4 0 0 1 0 7.744"/><path d="M22 21v-2a4 4 0 0 0-3-3.87"/><circle cx="9" cy="7" r="4"/>',
  ],
  ["chevron-left", along('<path d="m15 18-6-6 6-6"/>')],
  ["chevron-down", '<path d="m6 9 6 6 6-6"/>'],
  [
    "worlds",
    '<circle cx="12" cy="12" r="6"/><ellipse cx="12" cy="12" rx="10.8" ry="2.9" transform="rotate(-35 12 12)" pathLength="100" stroke-dasharray="61.5 27 11.5 0"/><circle cx="19.9" cy="2.2" r=".9" fill="currentColor"/>',
  ],
  [
    "bonds",
    '<path d="M22 17a2 2 0 0 1-2 2H6.828a2 2 0 0 0-1.414.586l-2.202 2.202A.71.71 0 0 1 2 21.286V5a2 2 0 0 1 2-2h16a2 2 0 0 1 2 2z"/><path d="m7 12.5 3.2-3.2 3.6 3.4 3.2-3.2"/>',
  ],
  [
    "office",
    '<rect x="2" y="6" width="20" height="14" rx="2"/><path d="M16 6V4a2 2 0 0 0-2-2h-4a2 2 0 0 0-2 2v2"/><path d="M22 12a18.15 18.15 0 0 1-20 0"/><path d="M12 13.5v2.5"/>',
  ],
  [
    "create",
    '<path d="M13 21h8"/><path d="M21.174 6.812a1 1 0 0 0-3.986-3.987L3.842 16.174a2 2 0 0 0-.5.83l-1.321 4.352a.5.5 0 0 0 .623.622l4.353-1.32a2 2 0 0 0 .83-.497z"/>',
  ],
  [
    "settings",
    '<path d="M9.671 4.136a2.34 2.34 0 0 1 4.659 0 2.34 2.34 0 0 0 3.319 1.915 2.34 2.34 0 0 1 2.33 4.033 2.34 2.34 0 0 0 0 3.831 2.34 2.34 0 0 1-2.33 4.033 2.34 2.34 0 0 0-3.319 1.915 2.34 2.34 0 0 1-4.659 0 2.34 2.34 0 0 0-3.32-1.915 2.34 2.34 0 0 1-2.33-4.033 2.34 2.34 0 0 0 0-3.831A2.34 2.34 0 0 1 6.35 6.051a2.34 2.34 0 0 0 3.319-1.915"/><circle cx="12" cy="12" r="3"/>',
  ],
  ["needle", '<circle cx="12" cy="12" r="9.5"/><path d="m15.6 8.4-2 5.2-5.2 2 2-5.2z"/>'],
  [
    "portal",
    '<path d="M5 20.5V11a7 7 0 0 1 14 0v9.5"/><path d="M8.5 20.5V11.4a3.5 3.5 0 0 1 7 0v9.1"/><path d="M2.5 20.5h19"/>',
  ],
  ["spark", '<path d="M12 2.5c.7 6 3.5 8.8 9.5 9.5-6 .7-8.8 3.5-9.5 9.5-.7-6-3.5-8.8-9.5-9.5 6-.7 8.8-3.5 9.5-9.5z"/>'],
  ["search", '<path d="m21 21-4.34-4.34"/><circle cx="11" cy="11" r="8"/>'],
  ["history", '<circle cx="12" cy="12" r="9.5"/><path d="M12 6v6l4 2.3"/>'],
  [
    "book-open",
    '<path d="M12 5v16"/><path d="M20.001 19A2 2 0 0 0 22 17V5a2 2 0 0 0-1.999-2L16 3.002A5 5 0 0 0 12 5a5 5 0 0 0-4-2H4a2 2 0 0 0-2 2v12a2 2 0 0 0 1.999 2H8a5 5 0 0 1 4 2 5 5 0 0 1 4-2z"/>',
  ],
  ["arrow-left", along('<path d="m12 19-7-7 7-7"/><path d="M19 12H5"/>')],
  ["arrow-right", along('<path d="M5 12h14"/><path d="m12 5 7 7-7 7"/>')],
  ["chevron-right", along('<path d="m9 18 6-6-6-6"/>')],
  ["upload", '<path d="M12 3v12"/><path d="m17 8-5-5-5 5"/><path d="M21 15v4a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2v-4"/>'],
  ["download", '<path d="M12 15V3"/><path d="m7 10 5 5 5-5"/><path d="M21 15v4a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2v-4"/>'],
  ["play", '<path d="M5 5a2 2 0 0 1 3.008-1.728l11.997 6.998a2 2 0 0 1 .003 3.458l-12 7A2 2 0 0 1 5 19z"/>'],
  ["pause", '<path d="M9 4v16"/><path d="M15 4v16"/>'],
  ["plus", '<path d="M5 12h14"/><path d="M12 5v14"/>'],
  ["check", '<path d="M20 6 9 17l-5-5"/>'],
  ["x", '<path d="M18 6 6 18"/><path d="m6 6 12 12"/>'],
  [
    "model",
    '<path d="M21 8a2 2 0 0 0-1-1.73l-7-4a2 2 0 0 0-2 0l-7 4A2 2 0 0 0 3 8v8a2 2 0 0 0 1 1.73l7 4a2 2 0 0 0 2 0l7-4A2 2 0 0 0 21 16Z"/><path d="m3.3 7 8.7 5 8.7-5"/><path d="M12 22V12"/>',
  ],
  [
    "folder",
    '<path d="M20 20a2 2 0 0 0 2-2V8a2 2 0 0 0-2-2h-7.9a2 2 0 0 1-1.69-.9L9.6 3.9A2 2 0 0 0 7.93 3H4a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2Z"/>',
  ],
  ["palette", '<circle cx="12" cy="12" r="9.5"/><path d="M12 2.5v19"/>'],
  [
    "activity",
    '<path d="M22 12h-2.48a2 2 0 0 0-1.93 1.46l-2.35 8.36a.25.25 0 0 1-.48 0L9.24 2.18a.25.25 0 0 0-.48 0l-2.35 8.36A2 2 0 0 1 4.49 12H2"/>',
  ],
  [
    "trash",
    '<path d="M19 6v14a2 2 0 0 1-2 2H7a2 2 0 0 1-2-2V6"/><path d="M3 6h18"/><path d="M8 6V4a2 2 0 0 1 2-2h4a2 2 0 0 1 2 2v2"/>',
  ],
  [
    "send",
    '<path d="M10.03 15.76a3 3 0 0 0-1.8-1.8l-5.71-2.08a1 1 0 0 1 .1-1.8l17-7a1 1 0 0 1 1.3 1.3l-7 17a1 1 0 0 1-1.86-.04z"/><path d="M20.7 3.3 9.34 14.66"/>',
  ],
  [
    "star",
    '<path d="M11.525 2.295a.53.53 0 0 1 .95 0l2.31 4.679a2.12 2.12 0 0 0 1.595 1.16l5.166.756a.53.53 0 0 1 .294.904l-3.736 3.638a2.12 2.12 0 0 0-.611 1.878l.882 5.14a.53.53 0 0 1-.771.56l-4.618-2.428a2.12 2.12 0 0 0-1.973 0L6.396 21.01a.53.53 0 0 1-.77-.56l.881-5.139a2.12 2.12 0 0 0-.611-1.879L2.16 9.795a.53.53 0 0 1 .294-.906l5.165-.755a2.12 2.12 0 0 0 1.597-1.16z"/>',
  ],
  [
    "bookmark",
    '<path d="M17 3a2 2 0 0 1 2 2v15a1 1 0 0 1-1.496.868l-4.512-2.578a2 2 0 0 0-1.984 0l-4.512 2.578A1 1 0 0 1 5 20V5a2 2 0 0 1 2-2z"/>',
  ],
  [
    "heart",
    '<path d="M2 9.5a5.5 5.5 0 0 1 9.591-3.676.56.56 0 0 0 .818 0A5.49 5.49 0 0 1 22 9.5c0 2.29-1.5 4-3 5.5l-5.492 5.313a2 2 0 0 1-3 .019L5 15c-1.5-1.5-3-3.2-3-5.5"/>',
  ],
  [
    "layers",
    '<path d="M12.83 2.18a2 2 0 0 0-1.66 0L2.6 6.08a1 1 0 0 0 0 1.83l8.58 3.91a2 2 0 0 0 1.66 0l8.58-3.9a1 1 0 0 0 0-1.83z"/><path d="M2 12a1 1 0 0 0 .58.91l8.6 3.91a2 2 0 0 0 1.65 0l8.58-3.9A1 1 0 0 0 22 12"/><path d="M2 17a1 1 0 0 0 .58.91l8.6 3.91a2 2 0 0 0 1.65 0l8.58-3.9A1 1 0 0 0 22 17"/>',
  ],
]);

const ALIASES = new Map([
  ["clock", "history"],
  ["book", "book-open"],
  ["library", "book-open"],
  ["import", "download"],
  ["export", "upload"],
  ["sparkles", "star"],
  ["archive", "folder"],
  ["edit", "create"],
  ["compass", "worlds"],
  ["chat", "bonds"],
  ["message", "bonds"],
  ["add", "plus"],
  ["close", "x"],
]);

/** A line drawing in the colour of the text around it, `size` pixels square. An unknown name draws nothing. */
export function icon(name: string, size = 20): Markup {
  const shapes = DRAWINGS.get(name) ?? DRAWINGS.get(ALIASES.get(name) ?? "");
  if (!shapes) return nothing;
  const side = Number(size) || 20;
  return trusted(
    `<svg width="${side}" height="${side}" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="1.55" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">${shapes}</svg>`,
  );
}
