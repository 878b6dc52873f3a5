// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { html, type Markup } from "./markup";
import { redraw } from "./world-redraw";

function drawn(...steps: Markup[]): { page: HTMLElement; next(markup: Markup): HTMLElement } {
  const page = document.createElement("div");
  document.body.replaceChildren(page);
  const next = (markup: Markup) => {
    redraw(page, markup);
    return page;
  };
  for (const step of steps) next(step);
  return { page, next };
}

const pages: [name: string, from: Markup, to: Markup][] = [
  ["text", html`<p>一</p>`, html`<p>二</p>`],
  ["attributes", html`<p class="a" title="x">一</p>`, html`<p class="a" lang="zh">一</p>`],
  ["a row before", html`<b data-key="2">二</b>`, html`<b data-key="1">一</b><b data-key="2">二</b>`],
  [
    "rows in another order",
    html`<b data-key="1">一</b><b data-key="2">二</b>`,
    html`<b data-key="2">二</b><b data-key="1">一</b>`,
  ],
  ["text around", html`<p>一</p>`, html`前<p>一</p>后`],
  ["text gone", html`前<p>一</p>后`, html`<p>一</p>`],
  ["another kind", html`<div><p>一</p></div>`, html`<div><b>一</b></div>`],
  ["nothing", html`<p>一</p>`, html``],
  ["something", html``, html`<p>一</p>`],
];
test.each(pages)("after a redraw with %s the page is as if drawn anew, both ways", (_name, from, to) => {
  expect(drawn(from, to).page.innerHTML).toBe(to.toString());
  expect(drawn(from, to, from, to).page.innerHTML).toBe(to.toString());
});

test("what the page did in the meantime stays", () => {
  const page = (label: string) => html`
    ${label === "三" && html`<p>新</p>`}
    <details class="fold"><summary>折</summary><textarea></textarea></details>
    <p class="art"></p>
    <img class="cover" src="broken">
    <b>${label}</b>`;
  const { page: target, next } = drawn(page("一"));
  const field = target.querySelector("textarea") as HTMLTextAreaElement;
  field.value = "写到一半";
  field.focus();
  target.querySelector("details")?.setAttribute("open", "");
  target.querySelector(".art")?.append("图");
  target.querySelector("img")?.remove();
  for (const label of ["二", "三"]) {
    next(page(label));
    expect(document.activeElement).toBe(field);
    expect(field.value).toBe("写到一半");
    expect(target.querySelector("details")?.hasAttribute("open")).toBe(true);
    expect(target.textContent?.replace(/\s/g, "")).toBe(`${label === "三" ? "新" : ""}折图${label}`);
    expect(target.querySelector("img")).toBeNull();
  }
});

test("rows that change places are the same ones afterwards", () => {
  const list = (rows: string) => html`<ol>${[...rows].map(row => html`<li data-key="${row}">${row}</li>`)}</ol>`;
  const { page, next } = drawn(list("abcd"));
  const before = [...page.querySelectorAll("li")];
  for (const order of ["bacd", "dcba", "xbda", "abcd"]) {
    next(list(order));
    const rows = [...page.querySelectorAll("li")];
    expect(rows.map(row => row.textContent).join("")).toBe(order);
    for (const row of rows) if (!/[cx]/.test(row.textContent)) expect(before).toContain(row);
  }
});

test("only what differs is touched", () => {
  const list = (rows: string[]) => html`<ol>${rows.map(row => html`<li data-key="${row}">${row}</li>`)}</ol>`;
  const { page, next } = drawn(list(["a", "b", "c"]));
  const before = new Set(page.querySelectorAll("li"));
  next(list(["a", "b", "x", "c", "d"]));
  expect([...page.querySelectorAll("li")].map(row => (before.has(row) ? "" : row.textContent))).toEqual([
    "",
    "",
    "x",
    "",
    "d",
  ]);
});
