import { type UiLanguage, uiLanguages } from "../../contract/languages";

/** The names of the languages by the code that the settings keep, in the picker's order. */
export const locales = new Map(uiLanguages.map(({ code, native }) => [code === "zh-Hans" ? "zh" : code, native]));

type Labels = Map<string, string>;

/** Three languages share a table, which is loaded with the first of them. */
const west = async () => (await import("./locale-west")).west;
const central = async () => (await import("./locale-central")).central;
const east = async () => (await import("./locale-east")).east;
const regionalLabels: Record<Exclude<UiLanguage, "zh-Hans" | "en">, () => Promise<Labels>> = {
  fr: async () => (await west()).fr,
  es: async () => (await west()).es,
  pt: async () => (await west()).pt,
  de: async () => (await central()).de,
  ru: async () => (await central()).ru,
  ar: async () => (await central()).ar,
  ja: async () => (await east()).ja,
  hi: async () => (await east()).hi,
  ur: async () => (await east()).ur,
};

/** What authors, readers and models wrote stays as it is. */
const CONTENT = `script, style, textarea, pre, code, [translate=no], [contenteditable=true], .wr-prose, blockquote,
  .wr-feature-copy p, .of-output, .la-manuscript`;

/** Text is translated only in these; attributes everywhere outside of content. */
const CONTROLS = `button, label, summary, option, h1, h2, h3, h4, legend, nav, [role=tab], [role=status], .location,
  .device, .s-note, .l-muted, .s-page, .of-tabs, .wr-tabs, .la-tabs, .notice, .dlg-alert, .la-note, .of-status,
  .atlas-bond-arrival p, .bd-letter header, .wr-empty p, .la-page-head p, .la-blank p, .of-context p, .of-context dt,
  .l-list, .passage-opening, .rt-turn-meta, .rt-caption, .rt-child-links, .rt-marks, .rt-diverged, .st-label, .la-fixed`;

const ATTRIBUTES = ["aria-label", "placeholder", "title"];
const WITH_ATTRIBUTES = ATTRIBUTES.map(name => `[${name}]`).join();

/** A text of the page that we replaced. When the page shows something else since, that is a new source. */
interface Rewritten {
  source: string;
  shown: string;
}

export interface Localizer {
  /** Shows the page's labels in a language. The last call wins, also when an earlier one is still loading. */
  localize(language?: string): Promise<void>;
  /** What a Chinese label reads in the language shown. */
  displayLabel(label: string): string;
}

export const { localize, displayLabel } = createLocalizer();

export function createLocalizer(): Localizer {
  const languages = new Map<string, Labels>([["zh", new Map()]]);
  const texts = new WeakMap<Text, Rewritten>();
  const attributes = new WeakMap<Element, Map<string, Rewritten>>();
  /** Empty while the page is in Chinese. */
  let labels: Labels = new Map();
  let observer: MutationObserver | null = null;
  let calls = 0;

  const displayLabel = (label: string) => labels.get(label) || label;

  async function localize(language = "zh"): Promise<void> {
    const call = ++calls;
    // A language that is here already is shown within this moment, before the page is drawn again.
    const known = languages.get(language) ?? (await loadLabels(language));
    languages.set(language, known);
    if (call !== calls) return;
    labels = known;
    observer?.disconnect();
    observer = null;
    translateTree(document.body, createPlaces());
    if (language === "zh") return;
    observer = new MutationObserver(translateChanges);
    observer.observe(document.body, { subtree: true, childList: true, characterData: true });
  }

  function translateChanges(changes: MutationRecord[]): void {
    const places = createPlaces();
    for (const { type, target, addedNodes } of changes)
      for (const node of type === "characterData" ? [target] : addedNodes)
        if (node.isConnected) translateTree(node, places);
    // Our own changes need no second look.
    observer?.takeRecords();
  }

  function translateTree(root: Node, placeOf: Places): void {
    if (root instanceof Text) translateText(root, placeOf);
    if (!(root instanceof Element) || placeOf(root) === "content") return;
    const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
    while (walker.nextNode()) translateText(walker.currentNode as Text, placeOf);
    if (root.matches(WITH_ATTRIBUTES)) translateAttributes(root, placeOf);
    for (const element of root.querySelectorAll(WITH_ATTRIBUTES)) translateAttributes(element, placeOf);
  }

  function translateText(node: Text, placeOf: Places): void {
    const before = texts.get(node);
    const place = node.parentElement ? placeOf(node.parentElement) : "content";
    if (place === "content" || (place === "page" && !before)) return;
    const source = sourceOf(node.data, before);
    const label = source.trim();
    const shown = label && source.replace(label, () => displayLabel(label));
    if (!label || shown === node.data) return;
    texts.set(node, { source, shown });
    node.data = shown;
  }

  function translateAttributes(element: Element, placeOf: Places): void {
    if (placeOf(element) === "content") return;
    const before = attributes.get(element) ?? new Map<string, Rewritten>();
    for (const name of ATTRIBUTES) {
      const value = element.getAttribute(name);
      if (!value) continue;
      const source = sourceOf(value, before.get(name));
      const shown = displayLabel(source);
      if (shown === value) continue;
      attributes.set(element, before.set(name, { source, shown }));
      element.setAttribute(name, shown);
    }
  }

  return { localize, displayLabel };
}

const sourceOf = (value: string, before: Rewritten | undefined): string =>
  before?.shown === value ? before.source : value;

async function loadLabels(language: string): Promise<Labels> {
  const [{ en }, { settingsLabels }, regional] = await Promise.all([
    import("./locale-en"),
    import("./locale-settings"),
    new Map(Object.entries(regionalLabels)).get(language)?.(),
  ]);
  return new Map([
    // The one label that the English table leaves out.
    ["系统的减少动态效果设置也会自动生效。", "System reduced-motion preferences are also respected."],
    ...en,
    ...(regional ?? []),
    ...settingsLabels(language),
  ]);
}

type Place = "content" | "control" | "page";
type Places = (element: Element) => Place;

/** Tells in what an element lies. Each element is looked at once, so this is good for one pass only. */
function createPlaces(): Places {
  const known = new Map<Element, Place>();
  return function placeOf(element): Place {
    let place = known.get(element);
    if (!place) {
      const outer = element.parentElement ? placeOf(element.parentElement) : "page";
      if (outer === "content" || element.matches(CONTENT)) place = "content";
      else place = outer === "control" || element.matches(CONTROLS) ? "control" : "page";
      known.set(element, place);
    }
    return place;
  };
}
