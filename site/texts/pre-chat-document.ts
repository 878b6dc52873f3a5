import { widgetStyle } from "../../kit/widget-style";
import collector from "./form-collector.js?raw";

/** The document of an author's form, of which any part may be missing. */
export const buildPreChatDocument = (html = "", css = "", script = ""): string => written(page(html, css, script));

/** Without a ground of its own the form stands on that of the page, and its lines begin where those of the story do. */
const BASE = `${widgetStyle}\n:where(body){padding-inline:clamp(2px,(100% - 612px)/2,38px);background:none}`;

/** The same, with what tells the play page how high the form is and what was entered. The frame keeps pages apart. */
export function buildFormFrame(html = "", css = "", script = ""): string {
  const form = page(html, css, script);
  form.head.prepend(element(form, "script", collector), element(form, "style", BASE));
  return written(form);
}

function page(html: string, css: string, script: string): Document {
  const form = new DOMParser().parseFromString(html, "text/html");
  if (!form.querySelector('meta[name="viewport"]')) {
    const viewport = element(form, "meta", "");
    viewport.setAttribute("name", "viewport");
    viewport.setAttribute("content", "width=device-width,initial-scale=1");
    form.head.prepend(viewport);
  }
  if (css) form.head.append(element(form, "style", css));
  if (script) form.body.append(element(form, "script", script));
  return form;
}

function element(form: Document, name: string, text: string): HTMLElement {
  const made = form.createElement(name);
  made.textContent = text;
  return made;
}

const written = (form: Document): string => `<!doctype html>\n${form.documentElement.outerHTML}`;
