import type { WidgetState } from "../../kit/site-widget";
import widgetSize from "../../kit/widget-size.js?raw";
import widgetStorage from "../../kit/widget-storage.js?raw";
import { widgetStyle } from "../../kit/widget-style";
import widgetStart from "./widget-start.js?raw";

interface Parts {
  html: string;
  css: string;
  js: string;
}

/** A reply's code blocks by what they hold; without a block of HTML the whole text is HTML. */
function splitFencedCode(text = ""): Parts {
  const blocks = [...text.matchAll(/```([\w-]*)[^\n]*\n([\s\S]*?)```/g)].map(([, label = "", content = ""]) => ({
    label: label.toLowerCase(),
    content,
  }));
  const joined = (isWanted: (label: string, content: string) => boolean) =>
    blocks
      .filter(({ label, content }) => isWanted(label, content))
      .map(({ content }) => content)
      .join("\n");
  const isHtml = (label: string, content: string) =>
    ["html", "htm", "xml"].includes(label) || (!label && /<[a-z]/i.test(content));
  if (!blocks.some(({ label, content }) => isHtml(label, content))) return { html: text, css: "", js: "" };
  return {
    html: joined(isHtml),
    css: joined(label => label === "css"),
    js: joined(label => label === "js" || label === "javascript"),
  };
}

const policy = [
  "default-src 'none'; script-src 'unsafe-inline' 'unsafe-eval' https: http:; style-src 'unsafe-inline' https: http:",
  "img-src data: blob: https: http:; font-src data: https: http:; media-src data: blob: https: http:",
  "connect-src 'none'; form-action 'none'; base-uri 'none'; frame-src 'none'; object-src 'none'",
].join("; ");

/** The complete document of a widget, without anything that could reach out of its frame. */
export function buildWidgetDocument(text: string, configuration: { channel: string; state: WidgetState }): string {
  const { html, css, js } = splitFencedCode(text);
  const page = new DOMParser().parseFromString(html, "text/html");
  const unwanted = "base, iframe, frame, frameset, object, embed, applet, meta[http-equiv]";
  for (const one of page.querySelectorAll(unwanted)) one.remove();
  const make = (tag: string, attributes: Record<string, string>, content = "") => {
    const made = page.createElement(tag);
    for (const [name, value] of Object.entries(attributes)) made.setAttribute(name, value);
    made.textContent = content;
    return made;
  };
  page.head.prepend(
    make("meta", { charset: "utf-8" }),
    make("meta", { name: "viewport", content: "width=device-width, initial-scale=1" }),
    make("meta", { "http-equiv": "Content-Security-Policy", content: policy }),
    make("style", {}, widgetStyle),
    make(
      "script",
      {},
      `(${widgetStart})(${JSON.stringify(configuration).replaceAll("<", "\\u003c")}, ${widgetStorage}, ${widgetSize})`,
    ),
  );
  if (css) page.head.append(make("style", {}, css));
  // Where a page of frames was, there is no body left. A script ends at its first end tag, also inside a text.
  if (js) (page.body ?? page.documentElement).append(make("script", {}, js.replace(/<\/(?=script)/gi, "<\\/")));
  return `<!doctype html>\n${page.documentElement.outerHTML}`;
}
