import type { Book } from "../../contract/library";
import { siteConfig } from "../../story/site-story";

/** The places of the page that an author's style sheet may colour, by the selector that it uses for them. */
const surfaces = new Map([
  [".chat-body", "body"],
  [".msg.bot .bubble", "bot"],
  [".msg.user .bubble", "user"],
  [".msg .meta", "meta"],
  [".chat-head", "head"],
]);

type Palette = ReadonlyMap<string, string>;

const palettes = new WeakMap<Book, { css: string; palette: Palette }>();

/** Tints the reading area with the author's colours. Sizes and distances stay as they are. */
export function applyOrdinaryTheme(root: HTMLElement, book: Book): void {
  const main = root.matches(".ordinary-main") ? root : root.querySelector<HTMLElement>(".ordinary-main");
  const css = siteConfig(book)?.custom_css;
  if (!main || !css || css.length > 200_000) return;
  let known = palettes.get(book);
  if (known?.css !== css) palettes.set(book, (known = { css, palette: readPalette(css) }));
  if (!known.palette.size) return;
  main.dataset.siteTheme = [...known.palette.keys()].map(name => name.slice("--site-".length)).join(" ");
  for (const [name, value] of known.palette) main.style.setProperty(name, value);
}

/** Colours and plain gradients only: nothing that loads, moves or hides anything. */
function readPalette(css: string): Palette {
  const palette = new Map<string, string>();
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(css);
  for (const rule of sheet.cssRules) {
    if (!(rule instanceof CSSStyleRule)) continue;
    for (const selector of rule.selectorText.split(",")) {
      const surface = surfaces.get(selector.trim());
      if (surface) readSurface(rule.style, `--site-${surface}`, palette);
    }
  }
  return palette;
}

function readSurface(style: CSSStyleDeclaration, name: string, palette: Map<string, string>): void {
  const colour = (property: string) => {
    const value = style.getPropertyValue(property).trim();
    return value && !standIn.test(value) && CSS.supports("color", value) ? value : "";
  };
  const image = style.getPropertyValue("background-image").trim();
  const found = {
    text: colour("color"),
    bg: isGradient(image) ? image : colour("background-color"),
    edge: colour("border-top-color"),
  };
  for (const [part, value] of Object.entries(found)) if (value) palette.set(`${name}-${part}`, value);
}

/** Not a colour, though the browser takes it for one: `background: none` leaves "initial" as the background's colour. */
const standIn = /var\s*\(|^(?:inherit|initial|unset|revert|revert-layer)$/i;

const isGradient = (value: string): boolean =>
  value.length < 700 &&
  /^(?:linear|radial)-gradient\((?:[\w\s.,%#-]|\([\w\s.,%#-]*\))*\)$/i.test(value) &&
  !/(?:url|var|image|image-set|paint|element)\s*\(/i.test(value);
