import { afterAll, beforeAll, expect, test } from "vitest";
import { pages } from "../site/web/routes";
import { openWeb, type WebPage } from "./web-page";

let web: WebPage;
let keeper: Pick<WebPage, "page" | "visit">;
beforeAll(async () => {
  web = await openWeb();
  keeper = await web.another(true, "en-US");
  await keeper.page.addInitScript(takeAway);
  await keeper.visit("/forum", "admin@example.com");
});
afterAll(() => web.close());

/** What stands in the place of a page's parameters. */
const examples: Record<string, string> = {
  "/app/:id": "/app/mist-harbor",
  "/play/:id": "/play/mist-harbor",
  "/studio/*": "/studio",
  "/stories/:id": "/stories/sixty-years",
  "/comics/:id": "/comics/no-doors-at-sea",
  "/dramas/:id": "/dramas/after-the-ebb",
  "/user/:id": "/user/hedu",
};

/** Takes away what Safari or Firefox lacks in a version that the site is for. */
function takeAway(): void {
  const iterator = Object.getPrototypeOf(Object.getPrototypeOf([].values()));
  const lacking: [owner: object, names: string][] = [
    [window, "requestIdleCallback cancelIdleCallback scheduler navigation CloseWatcher URLPattern Temporal Iterator"],
    [Document.prototype, "ariaNotify startViewTransition"],
    [Element.prototype, "moveBefore setHTML scrollIntoViewIfNeeded"],
    [HTMLDialogElement.prototype, "closedBy requestClose"],
    [Navigator.prototype, "userAgentData connection deviceMemory keyboard"],
    [ReadableStream.prototype, "values"],
    [URL, "parse"],
    [Promise, "try"],
    [RegExp, "escape"],
    [Uint8Array, "fromBase64 fromHex"],
    [Uint8Array.prototype, "toBase64 toHex"],
    [iterator, "map filter take drop flatMap reduce toArray forEach some every find"],
  ];
  for (const [owner, names] of lacking) for (const name of names.split(" ")) Reflect.deleteProperty(owner, name);
  Reflect.deleteProperty(ReadableStream.prototype, Symbol.asyncIterator);
  const supports = CSS.supports.bind(CSS) as (...asked: string[]) => boolean;
  CSS.supports = (...asked: string[]) =>
    !/^(?:field-sizing|overflow-anchor)/.test(String(asked[0])) && supports(...asked);
}

/** Opens a page, and gives what went wrong there. */
async function faultsOf({ page, visit }: typeof keeper, address: string): Promise<string[]> {
  const faults: string[] = [];
  const note = (error: Error) => faults.push(String(error));
  page.on("pageerror", note);
  await visit(address);
  const main = page.locator("main").filter({ hasText: /\S/ });
  await main.filter({ hasNot: page.locator(".loading:visible") }).waitFor();
  // What couldn't be drawn says so in place of the page.
  faults.push(...(await page.locator("main.wr-empty > [role=alert]").allTextContents()));
  // Chinese pages tell the date in Chinese, whatever the browser speaks.
  faults.push(...((await main.innerText()).match(/\b\d+\/\d+\/\d{4}\b/g) ?? []));
  page.off("pageerror", note);
  return faults;
}

for (const { path } of pages)
  test(`${path} is drawn in browsers that lack what Chromium has`, async () => {
    expect(await faultsOf(keeper, examples[path] ?? path)).toEqual([]);
  });

test("a guest reads on in a browser that keeps nothing", async () => {
  const guest = await web.another(true);
  await guest.page.addInitScript(() => {
    const refuse = () => {
      throw new DOMException("The operation is insecure.", "SecurityError");
    };
    for (const name of ["localStorage", "sessionStorage"]) Object.defineProperty(window, name, { get: refuse });
    IDBFactory.prototype.open = refuse;
  });
  for (const address of ["/", "/stories/sixty-years", "/play/mist-harbor"])
    expect(await faultsOf(guest, address)).toEqual([]);
});

test("the key that takes a composed word doesn't send it", async () => {
  const { page, visit } = keeper;
  await visit("/play/mist-harbor");
  const words = page.getByPlaceholder("输入消息");
  await words.fill("去北堤");
  // Safari tells of it after the composition has ended.
  await words.dispatchEvent("keydown", { key: "Enter", keyCode: 229 });
  expect(await words.inputValue()).toBe("去北堤");
  await words.dispatchEvent("keydown", { key: "Enter", keyCode: 13 });
  await expect.poll(() => words.inputValue()).toBe("");
});

test("a conversation's code is copied where only the press of a button may copy", async () => {
  const { page, visit } = keeper;
  await visit("/play/mist-harbor");
  await page.evaluate(() => {
    let isPressed = false;
    const press = () => {
      isPressed = true;
      setTimeout(() => (isPressed = false));
    };
    addEventListener("click", press, true);
    const refuse = () => Promise.reject(new DOMException("", "NotAllowedError"));
    const write = ([item]: ClipboardItem[]) => (isPressed && item ? item.getType("text/plain") : refuse());
    document.execCommand = () => false;
    Object.defineProperty(navigator, "clipboard", { value: { write, writeText: refuse } });
  });
  await page.getByRole("button", { name: "设置", exact: false }).first().click();
  await page.getByText("导出记录").first().click();
  await page.getByRole("button", { name: "生成并复制存档码" }).click();
  await page.getByText("存档码已复制到剪贴板").waitFor();
});

test("a whole story is copied where only the press of a key may copy, and most of it is still on its way", async () => {
  const { page, visit } = await web.another(true);
  const reader = await web.site.signIn("reader@example.com");
  const text = Array.from({ length: 90 }, (_, night) => `[USER]: 等\n[AI]: 第${night}夜的灯`).join("\n");
  const story = { format: "txt", text, name: "长夜", expected_app_id: "mist-harbor", request_id: "long-night" };
  await reader.post("/conversations/import", story);
  await visit("/play/mist-harbor", "reader@example.com");
  await page.locator(".l-older").waitFor({ state: "attached" });
  const comeOlder = web.site.hold("GET /conversations/messages");
  const copied = page.evaluate(
    () =>
      new Promise<string>(done => {
        document.execCommand = () => false;
        const write = async ([item]: ClipboardItem[]) =>
          done((await (await item?.getType("text/plain"))?.text()) ?? "");
        Object.defineProperty(navigator, "clipboard", { value: { write } });
      }),
  );
  await page.locator(".chat-body").focus();
  await page.keyboard.press("Control+A");
  await page.keyboard.press("Control+C");
  comeOlder();
  expect((await copied).match(/第\d+夜的灯/g)).toHaveLength(90);
});

test("dictation that the system has switched off says so", async () => {
  const { page, visit } = keeper;
  await visit("/chat");
  await page.evaluate(() => {
    class Refusing {
      onerror?: (event: object) => void;
      start = () => void setTimeout(() => this.onerror?.({ error: "service-not-allowed" }));
      stop() {}
    }
    Object.assign(window, { SpeechRecognition: Refusing });
  });
  await page.getByRole("button", { name: "写作互助" }).click();
  await page.getByRole("button", { name: "语音输入" }).click();
  await page.getByText("语音输入不可用").waitFor();
  expect(await page.getByRole("button", { name: "语音输入" }).getAttribute("aria-pressed")).toBe("false");
});

test("a conversation stays at its end where the browser holds no lines and those above change twice", async () => {
  const reader = await web.another(true);
  await reader.page.addInitScript(takeAway);
  await reader.page.addInitScript(() => {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync("* { overflow-anchor: none !important }");
    document.adoptedStyleSheets.push(sheet);
  });
  await reader.visit("/xiyu?character=ferryman", "reader@example.com");
  const list = reader.page.getByRole("region", { name: "对话" });
  const isAtEnd = () =>
    list.evaluate(
      ({ scrollTop, clientHeight, scrollHeight }) => scrollTop > 0 && scrollHeight - clientHeight - scrollTop < 2,
    );
  await expect.poll(isAtEnd).toBe(true);
  // First the end comes nearer, and the browser moves the list with it. Then a picture has been loaded.
  await list.evaluate(list => {
    const row = [...list.querySelectorAll<HTMLElement>(".msg")].at(-9);
    if (!row) throw new Error("no messages");
    row.style.marginBlockStart = "-50px";
    list.scrollTop += 0;
    row.style.paddingBlockStart = "400px";
  });
  await list.evaluate(() => new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done))));
  await expect.poll(isAtEnd).toBe(true);
  // Whoever reads further up stays there as well.
  const moved = await list.evaluate(async list => {
    const drawn = () => new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)));
    list.scrollTop -= 500;
    await drawn();
    const topOf = (row?: Element) => row?.getBoundingClientRect().top ?? Number.NaN;
    const rows = [...list.querySelectorAll<HTMLElement>(".msg")];
    const read = rows.findIndex(row => topOf(row) > topOf(list));
    const place = topOf(rows[read]);
    rows[read - 2]?.style.setProperty("padding-block-start", "300px");
    await drawn();
    return topOf(rows[read]) - place;
  });
  expect(moved).toBeCloseTo(0, 0);
});

test("a conversation that Safari had put away comes back as far down as it was", async () => {
  const { page, visit } = await web.another(true);
  await visit("/xiyu?character=ferryman", "reader@example.com");
  const list = page.getByRole("region", { name: "对话" });
  await expect.poll(() => list.evaluate(({ scrollTop }) => scrollTop)).toBeGreaterThan(100);
  const top = await list.evaluate(list => {
    list.scrollTop = 100;
    dispatchEvent(new PageTransitionEvent("pagehide", { persisted: true }));
    list.scrollTop = 0;
    dispatchEvent(new PageTransitionEvent("pageshow", { persisted: true }));
    return list.scrollTop;
  });
  expect(top).toBe(100);
});

test("an author comes back to where they were in a chapter where fields grow by hand", async () => {
  const author = await web.another(true);
  await author.page.addInitScript(takeAway);
  await author.page.addInitScript(() => {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync("* { field-sizing: fixed !important }");
    document.adoptedStyleSheets.push(sheet);
  });
  const chapters = [{ title: "渡口", text: "雾。\n".repeat(300) }, { title: "对岸" }];
  const novel = { kind: "novel", title: "青溪渡", content: { chapters }, rights_confirmed: true };
  const { work } = await (await web.site.signIn("reader@example.com")).post<{ work: { id: string } }>(
    "/ip/workshop",
    novel,
  );
  await author.visit(`/workshop?kind=novel&work=${work.id}`, "reader@example.com");
  const page = author.page.locator(".lpb-writing");
  await page.evaluate(page => page.scrollTo(0, 2000));
  for (const name of ["对岸", "渡口"]) await author.page.locator(".lpb-rows").getByText(name).click();
  expect(await page.evaluate(page => page.scrollTop)).toBe(2000);
});
