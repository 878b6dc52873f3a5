// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { smallBook } from "../../story/fixtures";
import { applyOrdinaryTheme } from "./ordinary-theme";

const sheets: [css: string, variables: string][] = [
  [".msg.bot .bubble { color: #abc; border-top-color: red }", "--site-bot-text: #abc; --site-bot-edge: red;"],
  ["p, .chat-body { background-color: #123 }", "--site-body-bg: #123;"],
  [".chat-body { color: red } .chat-body { color: blue }", "--site-body-text: blue;"],
  [
    ".chat-head { background-image: linear-gradient(90deg, #fff, rgb(0 0 0)) }",
    "--site-head-bg: linear-gradient(90deg, #fff, rgb(0 0 0));",
  ],
  [".chat-head { background-image: linear-gradient(red, blue), url(x.png) }", ""],
  [".chat-body { background-image: linear-gradient(url(x), #fff) }", ""],
  [".chat-body { color: var(--x) }", ""],
  [".chat-body { color: inherit }", ""],
  ["@media print { .chat-body { color: red } }", ""],
  [".chat-body .other { color: red }", ""],
  [`.chat-body { color: red } ${"/*long*/".repeat(25_000)}`, ""],
];
test.each(sheets)("of %.90s", (custom_css, variables) => {
  const main = document.createElement("div");
  main.className = "ordinary-main";
  applyOrdinaryTheme(main, smallBook({ siteConfig: { custom_css } }));
  expect(main.style.cssText).toBe(variables);
});
