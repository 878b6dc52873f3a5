import { MAX_IMPORT_BYTES } from "../contract/works";
import { type Figure, median } from "./figure";
import { openSite } from "./site-page";

const ROUNDS = 5;

/** Turning the chapters of a long novel, and looking through the largest manuscript that can be brought in. */
export async function benchWorks(): Promise<Figure[]> {
  const web = await openSite();
  const { page, visit } = web;
  try {
    await visit("/stories/sixty-years", "new@example.com");
    await page.locator("article h2").waitFor();
    const turns = await page.evaluate(turnChapters, 50);
    await visit("/stories");
    await page.getByRole("button", { name: "导入小说文件" }).click();
    const files: { ours: number; bare: number }[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      files.push(await page.evaluate(previewManuscript, MAX_IMPORT_BYTES));
      await page.getByRole("button", { name: "更换文件" }).click();
    }
    const middle = (rows: { ours: number; bare: number }[]) => ({
      ours: median(rows.map(one => one.ours)),
      bare: median(rows.map(one => one.bare)),
    });
    return [
      { name: "the next of sixty chapters", unit: "ms", ...middle(turns) },
      { name: "a manuscript of 2 MiB until its preview", unit: "ms", ...middle(files) },
    ];
  } finally {
    await web.close();
  }
}

/** Runs in the page. Bare is a picture in which one word has changed. */
async function turnChapters(count: number): Promise<{ ours: number; bare: number }[]> {
  const heading = () => document.querySelector("article h2") as HTMLElement;
  const next = document.querySelector<HTMLElement>(".lip-pager button:last-child");
  const turns: { ours: number; bare: number }[] = [];
  for (let turn = 0; turn < count; turn++) {
    const before = heading().textContent;
    const startedAt = performance.now();
    next?.click();
    const ours = (await drawn()) - startedAt;
    if (heading().textContent === before) throw new Error("The chapter didn't turn within one picture.");
    await drawn();
    const bareAt = performance.now();
    const word = document.querySelector("h1");
    if (word) word.textContent = word.textContent === "一甲子" ? "六十年" : "一甲子";
    turns.push({ ours, bare: (await drawn()) - bareAt });
  }
  return turns;
}

/** Runs in the page. Bare is the way of as many bytes to the service, which refuses them unread. */
async function previewManuscript(bytes: number): Promise<{ ours: number; bare: number }> {
  const line = "他把船撑到河心，停下来听了一会儿。水很响，两岸都没有灯。\n\n";
  const chapter = `第一章 河\n\n${line.repeat(60)}`;
  const text = chapter.repeat(Math.floor(bytes / new TextEncoder().encode(chapter).length));
  const field = document.querySelector<HTMLInputElement>("input[type=file]");
  const chosen = new DataTransfer();
  chosen.items.add(new File([text], "河.txt"));
  if (field) field.files = chosen.files;
  const startedAt = performance.now();
  field?.dispatchEvent(new Event("change", { bubbles: true }));
  while (!document.querySelector(".lip-parsed")) await new Promise(done => setTimeout(done));
  const ours = performance.now() - startedAt;

  const bareAt = performance.now();
  const authorization = `Bearer ${localStorage.getItem("brightmoor_token")}`;
  const body = JSON.stringify({ filename: "河.rtf", data_base64: "A".repeat(Math.ceil(bytes / 3) * 4) });
  await (await fetch("/api/ip/import-file", { method: "POST", headers: { authorization }, body })).text();
  return { ours, bare: performance.now() - bareAt };
}
