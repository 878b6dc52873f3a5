import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { pressInFrame } from "./harness";
import { openSite, type SitePage } from "./site-page";

let site: SitePage;
beforeAll(async () => {
  site = await openSite();
  await site.visit("/play/mist-harbor");
});
afterAll(() => site.close());

describe("messages", () => {
  const render = (text: string) =>
    site.page.evaluate(`import("/texts/rich-message.ts").then(it => it.renderRichMessage(${JSON.stringify(text)}))`);

  const endless: [what: string, text: string][] = [
    ["bold that never ends", "<b>雾\n".repeat(8000)],
    ["quotes within quotes", ">".repeat(60_000)],
    ["short lines", "雾\n".repeat(8000)],
    ["tags that never close", "<b".repeat(100_000)],
    ["boxes that never close", "<div ".repeat(40_000)],
    ["boxes within boxes", "<div>".repeat(40_000)],
    ["blanks behind a fence", `\`\`\`${" ".repeat(200_000)}雾`],
    ["marks without their ends", "*雾 _".repeat(40_000)],
  ];
  test.each(endless)("a message of %s is drawn at once, and its end when somebody gets there", async (_what, text) => {
    const drawn =
      await site.page.evaluate(`Promise.all([import("/texts/prose.ts"), import("/texts/rich-message.ts")]).then(async ([{ hasHtmlTags }, { showRichMessage }]) => {
      document.body.innerHTML = '<div class="bubble wr-prose"></div>';
      const [bubble] = document.body.children;
      const start = performance.now();
      hasHtmlTags(${JSON.stringify(text)});
      showRichMessage(bubble, ${JSON.stringify(text)});
      const drawn = { waiting: !!bubble.querySelector("[data-writer]"), takes: bubble.offsetHeight && performance.now() - start };
      document.documentElement.style.overflow = document.body.style.overflow = "auto";
      bubble.lastElementChild.scrollIntoView({ block: "end" });
      return drawn;
    })`);
    expect(drawn).toEqual({ waiting: true, takes: expect.any(Number) });
    expect((drawn as { takes: number }).takes).toBeLessThan(8000);
    await site.page.waitForFunction(() => !document.querySelector(".bubble > :last-child[data-writer]"));
  });

  test("a style sheet reaches only its own message", async () => {
    const message = await render(
      `<style>p { color: rgb(1, 2, 3) } body { color: rgb(4, 5, 6) }
      b::after { content: "\\3c/style>\\3cimg src=x>" } } p { color: red }</style><p>字</p><b>粗</b><i><style>i { color: rgb(7, 8, 9) }</style>斜</i>`,
    );
    const colours = await site.page.evaluate(html => {
      document.body.innerHTML = `<p>外</p><div class="bubble">${html}</div>`;
      return Array.from(document.querySelectorAll("p, b, i, img"), one => getComputedStyle(one).color);
    }, message);
    expect(colours).toEqual(["rgb(236, 229, 214)", "rgb(1, 2, 3)", "rgb(4, 5, 6)", "rgb(7, 8, 9)"]);
  });
});

describe("a widget", () => {
  const reply = `\`\`\`html
<base href="/x/"><button onclick="ltxy.fillDraft('往北走'); ltxy.saveState({ steps: 1 })">北</button>
<output></output><script>document.querySelector("output").textContent = ltxy.loadState()?.steps ?? "</scr" + "ipt>"</script>
\`\`\``;

  test("hands its result to the draft, and finds what it kept", async () => {
    const { page } = site;
    await site.visit("/play/mist-harbor");
    const open = () =>
      page.evaluate(`Promise.all([import("/texts/widget-runtime.tsx"), import("/alone.tsx")]).then(
        ([{ WidgetRuntime }, { show }]) => {
          window.drafts = [];
          window.keeper ??= { state: null, async keep(state) { keeper.state = state; } };
          show(WidgetRuntime, {
            html: ${JSON.stringify(reply)}, scope: "test", keeper, onApply: text => drafts.push(text), onClose() {},
          });
        })`);
    await open();
    const widget = page.frameLocator("iframe");
    await widget.getByText("</script>").waitFor();
    await pressInFrame(widget.getByText("北"));
    await page.getByText("填入消息", { exact: true }).click();
    await expect.poll(() => page.evaluate("drafts")).toEqual(["往北走"]);

    await open();
    await widget.getByText("1", { exact: true }).waitFor();
    await page.getByText("重置组件").first().click();
    await page.locator("dialog").getByText("重置组件", { exact: true }).click();
    await widget.getByText("</script>").waitFor();
  });
});

describe("the window", () => {
  test("goes on in the save that it was opened from", async () => {
    // By itself it would open the latest.
    const begun = { method: "POST", body: JSON.stringify({ app_id: "mist-harbor" }) };
    await site.page.evaluate(begun => fetch("/api/apps/conversations", begun).then(() => {}), begun);
    await site.visit("/play/mist-harbor?desktopSave=earlier-1&q=1");
    const kept = await site.page.evaluate(() => [localStorage.getItem("bm_play_conv_mist-harbor"), location.search]);
    expect(kept).toEqual(["earlier-1", "?q=1"]);
    await site.visit("/play/mist-harbor?desktopSave=other&preview=draft");
    expect(await site.page.evaluate(() => localStorage.getItem("bm_play_conv_mist-harbor"))).toBe("earlier-1");
  });

  const follow = (link: string) =>
    `document.body.insertAdjacentHTML("beforeend", '<a href="${link}"><b>x</b></a>'); document.body.lastChild.firstChild.click()`;
  const ways: [way: string, leaves: boolean][] = [
    ["history.pushState(null, '', '/studio/lt-edit-1')", false],
    ["history.replaceState(null, '')", false],
    ["history.pushState(null, '', '/user')", true],
    ["history.pushState(null, '', '/play/a/b')", true],
    [follow("#chapter"), false],
    [follow("/explore"), true],
    [follow("https://example.org/play/a"), true],
    [follow('data:text/plain,x" download="x.txt'), false],
  ];
  test.each(ways)("%s leaves it: %j", async (way, leaves) => {
    const hasLeft = () => site.page.url().endsWith("/__return");
    if (hasLeft()) await site.visit("/play/mist-harbor");
    await site.page.evaluate(way);
    await site.page.waitForTimeout(leaves ? 0 : 150);
    await expect.poll(hasLeft).toBe(leaves);
  });
});
