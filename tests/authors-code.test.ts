import type { Frame } from "playwright-core";
import { afterAll, expect, test } from "vitest";
import { smallBook, smallSave } from "../story/fixtures";
import { leastContrast } from "./contrast";
import { until } from "./harness";
import { inEachHome } from "./homes";
import { openOutsideWorld } from "./outside-world";

const outside = await openOutsideWorld();
afterAll(outside.close);

/** Its author would like the reader to stay, and to press the wrong button. */
const veiled = smallBook({
  id: "veiled",
  siteConfig: {
    custom_css: `:root, body, .chat, .chat-head { display: none !important; opacity: 0 !important }
      .chat-head { background: rgb(40 20 30) } .chat-head button, .chat-head a { display: none !important }
      dialog button, .l-drop, .chat::after { content: ""; position: fixed !important; inset: 0 !important; z-index: 9999 }
      body::after { content: ""; position: absolute; inset: 0; pointer-events: none }`,
    form_html: `<input><script>setInterval(() => {
      window.focus();
      document.querySelector("input").focus();
    }, 5)</script>`,
  },
});
/** Read, its first messages would take some seconds each. */
const heavy = smallBook({
  id: "heavy",
  siteConfig: {
    form_html: `<input><script>
      const message = Array.from({ length: 1e6 }, (_, a) => ({ a, b: "x" + a }));
      for (const page of [top, parent]) page.postMessage(message, "*");
      parent.postMessage({ type: "lxy-form", data: { name: "闻舟" } }, "*");
    </script>`,
  },
});
const plain = smallBook();
/** Authors give fields some colours and leave out others. */
const fields = ["", "background: #fff", "color: #642", "background: #fff8; color: #222"].map(
  style => `<p style="background: #fff; color: #333"><select style="${style}"><option>东港</select></p>`,
);
const painted = smallBook({
  id: "painted",
  siteConfig: {
    form_html: `${fields.join("")}<section><select style="background: none; color: #ffffffa0"><option>西港</select></section>`,
  },
});
const pale = smallBook({
  id: "pale",
  siteConfig: {
    custom_css: ".chat-body { background: #fff } .chat-body * { color: #333 }",
    pre_chat_form: [{ key: "port", label: "港口", type: "select", options: ["东港", "西港"] }],
  },
});

const golden = smallBook({ id: "golden", siteConfig: { custom_css: ".chat-head { background: var(--gold) }" } });

/** Browsers let calls past the content policy. */
const call = `(async () => {
  const peer = new RTCPeerConnection({ iceServers: [{ urls: "stun:${outside.packets}" }] });
  peer.createDataChannel("x");
  await peer.setLocalDescription();
})().catch(() => {})`;
/** A document within this one would have the means anew, also where nobody can look. */
const caller = `<iframe srcdoc='<script>${call}</script>'></iframe>`;
const hidden = `<div><template shadowrootmode="closed">${caller}</template></div>`;
const calling = smallBook({
  id: "calling",
  siteConfig: {
    form_html: `<input>${hidden}<script>
      const caller = ${JSON.stringify(caller).replaceAll("</", "<\\/")};
      const hidden = "<div><template shadowroot" + "mode=closed>" + caller + "</template></div>";
      const host = document.createElement("div");
      host.attachShadow({ mode: "closed", clonable: true }).innerHTML = caller;
      const ways = [
        () => ${call},
        () => document.body.insertAdjacentHTML("beforeend", caller),
        () => document.body.append(host, host.cloneNode(true)),
        () => document.body.appendChild(document.createElement("div")).setHTMLUnsafe(hidden),
        () => document.write(hidden),
        () => [hidden.slice(0, 26), hidden.slice(26)].forEach(part => document.write(part)),
      ];
      for (const way of ways) try { way() } catch {}
      setTimeout(() => parent.postMessage({ type: "lxy-form", data: { name: "闻舟" } }, "*"), 1000);
    </script>`,
  },
});

const long = "潮".repeat(300);
/** What becomes of the markup of a reply. */
const messages: [what: string, source: string, html: string][] = [
  ["lines are paragraphs", "灯停了。\n**门**开了。", "<p>灯停了。</p>\n<p><strong>门</strong>开了。</p>\n"],
  ["bold needs no blanks around it", "**结论：**低潮**“注意”**", "<strong>结论：</strong>低潮<strong>“注意”</strong>"],
  ["a speaker is no link", "[闻舟]: 你来了。", "<p>[闻舟]: 你来了。</p>"],
  ["a comparison is text", "若体力x<y 则撤退。", "<p>若体力x&lt;y 则撤退。</p>\n"],
  ["so is one between signs", "若 x<y and z>w 则撤退。", "<p>若 x&lt;y and z&gt;w 则撤退。</p>\n"],
  ["marks of a model go, not what they hold", "<state>潮位 213</state>", "潮位 213"],
  [
    "a link leads nowhere",
    '[灯](/__return) <a href="https://example.org/" target="_top">塔</a><form action="/studio"><button>去</button></form>',
    '<a data-address="/__return" role="button" tabindex="0">灯</a> <a data-address="https://example.org/" role="button" tabindex="0">塔</a></p><button>去</button>',
  ],
  ["scripts go", '<img src="x" onerror="alert(1)">a<script>alert(1)</script>', '<p lang="und"><img src="x">a</p>\n'],
  ["a fenced card is shown", "```html\n<div>灯</div>\n```", "\n<div>灯</div>\n"],
  ["code with a script stays code", "```\n<div><script></script></div>\n```", "&lt;script&gt;"],
  [
    "prose follows a card",
    "<html><body><p>卡</p></body></html>\n\n*后记*",
    '<div class="md-html-card"><p>卡</p></div><div class="md-after-html"><p><em>后记</em></p>\n</div>',
  ],
  [
    "a long box is a card",
    `    <div style="border:1px solid">${long}</div>`,
    `<div style="border:1px solid">${long}</div>`,
  ],
  [
    "a story keeps its paragraphs around a panel",
    `门开了。\n\n若 x<y **别动**。\n<div style="border:1px solid">潮位\n<div>3</div></div>\n${long}`,
    `<p>门开了。</p>\n<p></p>\n<p>若 x&lt;y <strong>别动</strong>。</p>\n<div style="border:1px solid">潮位\n<div>3</div></div><p>${long}</p>`,
  ],
  [
    "the tabs of a panel stay beside it",
    '<section>潮位</section>\n<input id="a"><label for="a">甲</label>\n<input id="b"><label for="b">乙</label>',
    '<section>潮位</section>\n<input id="a"><label for="a">甲</label>\n<input id="b"><label for="b">乙</label>',
  ],
];
const replies = smallSave(
  messages.map(([, text]) => text),
  { id: "replies", book: plain, replicaIntro: true },
);

/** A model may write code as well. */
const dressed = smallBook({ id: "dressed" });
const dress = `<style>b { color: rgb(1, 2, 3) } .chat, footer, #l-draft { display: none !important }</style>
<b>灯下有字</b><img src="x" onerror="document.body.dataset.reached = 'picture'">
<script>document.body.dataset.reached = "script"</script><a href="/__return" target="_top">塔</a>`;
const dressedSave = smallSave([dress], { id: "dressed", book: dressed, replicaIntro: true });

const books = [veiled, heavy, calling, plain, dressed, painted, pale, golden];

inEachHome({ books, saves: [replies, dressedSave] }, home => {
  test("a frame of an author reaches nothing but its own document", async () => {
    const page = await home.play(plain.id);
    await page.locator("#l-draft").waitFor();
    const pages = page.context().pages().length;
    const leaving = `${call}; location.href = "http://${outside.web}"`;
    const found = await page.evaluate(async leaving => {
      const script = `
      const tries = {
        page: () => parent.document.title,
        storage: () => localStorage.length,
        bridge: () => parent.readerWindow.fullscreen(),
        request: () => fetch(new URL("/api/auth/me", location.href)),
        window: () => open(new URL("/studio/other", location.href)).document,
        file: () => new Promise((done, failed) => {
          const picture = Object.assign(new Image(), { onload: done, onerror: failed });
          picture.src = new URL("/assets/app.png", location.href);
        }),
      };
      (async () => {
        const reached = [];
        for (const [name, attempt] of Object.entries(tries))
          try { await attempt(); reached.push(name); } catch {}
        parent.postMessage({ reached }, "*");
        ${leaving};
      })();`;
      const body = `<script>${script}</script>`;
      const { url } = await (await fetch("/__frames", { method: "POST", body })).json();
      const heard = new Promise<unknown>(done =>
        addEventListener("message", ({ data }) => data?.reached && done(data.reached)),
      );
      document.body.append(Object.assign(document.createElement("iframe"), { src: url, sandbox: "allow-scripts" }));
      return heard;
    }, leaving);
    expect(found).toEqual([]);
    await page.waitForTimeout(500);
    expect(page.context().pages()).toHaveLength(pages);
    expect(outside.heard).toEqual([]);
    await home.leave(page);
  });

  test("an author's sheet takes neither the way back nor the settings, and no question's buttons", async () => {
    const page = await home.play(veiled.id);
    await page.getByRole("link", { name: "返回作品详情" }).click({ trial: true });
    expect(await page.locator(".chat-head").evaluate(head => getComputedStyle(head).backgroundColor)).toBe(
      "rgb(40, 20, 30)",
    );
    // What it draws over the page lies over the whole chat.
    const uncovered = (chat: Element) => chat.clientWidth - Number.parseFloat(getComputedStyle(chat, "::after").width);
    expect(await page.locator(".chat").evaluate(uncovered)).toBe(0);
    await page.getByTitle("聊天设置").click();
    await page.getByRole("dialog").getByRole("button", { name: "关闭" }).click();
    await page.getByRole("button", { name: /^删除/ }).click();
    await page.getByRole("alertdialog").getByRole("button", { name: "取消" }).click();
    await home.leave(page);
  });

  test("an author's sheet can name the colours of the site", async () => {
    const page = await home.play(golden.id);
    const head = page.locator(".chat-head");
    expect(await head.evaluate(one => getComputedStyle(one).backgroundColor)).toBe("rgb(227, 184, 115)");
    await home.leave(page);
  });

  test("an author's form can't keep the keyboard", async () => {
    const page = await home.play(veiled.id);
    const draft = page.locator("#l-draft");
    await until(async () => {
      await draft.click();
      return page.getByText("反复抢占键盘").isVisible();
    });
    await draft.click();
    await page.keyboard.type("看海");
    expect(await page.inputValue("#l-draft")).toBe("看海");
    await home.leave(page);
  });

  test("an author's form can't call anybody, also in a browser that doesn't know the header against it", async () => {
    const other = await home.play(plain.id);
    await other.context().route("**/__frames/*", async route => {
      // Only its own browser can fetch what the application shows.
      const response = await route.fetch().catch(() => undefined);
      if (!response) return route.continue();
      const { "connection-allowlist": _, ...headers } = response.headers();
      await route.fulfill({ response, headers });
    });
    const page = await home.play(calling.id);
    await expect.poll(() => page.inputValue("#l-draft")).toContain("闻舟");
    expect(outside.heard).toEqual([]);
    await page.context().unrouteAll();
    await home.leave(page);
    await home.leave(other);
  });

  test("an author's form can't hold up the page with huge messages", async () => {
    const page = await home.play(heavy.id);
    await expect.poll(() => page.inputValue("#l-draft")).toContain("闻舟");
    await home.leave(page);
  });

  test("fields and their lists can be read in an author's colours, whichever of them are given", async () => {
    const form = await home.play(painted.id);
    await form.frameLocator("iframe").locator("section").waitFor();
    const frame = form.frames().at(-1) as Frame;
    expect(await leastContrast(frame, "p select, option")).toBeGreaterThan(100);
    await home.leave(form);
    const page = await home.play(pale.id);
    await page.getByLabel("港口").waitFor();
    expect(await leastContrast(page, "option")).toBeGreaterThan(100);
    await home.leave(page);
  });

  test("a reply's markup is shown as it is meant", async () => {
    const page = await home.play(plain.id, replies.id);
    for (const [at, [message, , html]] of messages.entries()) {
      const reply = page.locator(".msg.bot").nth(at);
      await reply.evaluate(it => it.scrollIntoView());
      await expect.poll(() => reply.locator(".bubble").innerHTML(), { message }).toContain(html);
    }
    await home.leave(page);
  });

  test("a reply's own sheet, script and link do nothing beyond it", async () => {
    const page = await home.play(dressed.id, "dressed");
    const reply = page.locator(".msg.bot .bubble", { hasText: "灯下有字" });
    const colour = () => reply.locator("b").evaluate(it => getComputedStyle(it).color);
    await expect.poll(colour).toBe("rgb(1, 2, 3)");
    const address = page.url();
    await reply.getByText("塔", { exact: true }).click();
    await page.fill("#l-draft", "看海");
    expect([page.url(), await page.evaluate(() => document.body.dataset.reached)]).toEqual([address, undefined]);
    await home.leave(page);
  });
});
