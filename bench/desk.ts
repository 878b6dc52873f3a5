/*
 * Times a typed letter, a change of chapter and an undo in a long novel in the workshop, and the
 * same acts in a plain text area. The novel is created by a request from within a page of the
 * site, because the token for it is in that page's local storage. The same function then runs in
 * both pages and tells them apart by whether there is an undo button.
 */
import { type Figure, median } from "./figure";
import { openSite } from "./site-page";

const CHAPTERS = 300;
const LINE = "雾从港口往上漫，灯塔一共转了三圈，没有人数。";

/** Writing in a novel of a million characters, beside a text area that holds a single chapter on an empty page. */
export async function benchDesk(): Promise<Figure[]> {
  const web = await openSite();
  // A line has 22 characters, so a chapter has about 30 × (5 × 22 + 2) = 3,360 and all 300
  // together about a million.
  const texts = Array.from(
    { length: CHAPTERS },
    (_, place) => `第${place + 1}夜。${`${LINE.repeat(5)}\n\n`.repeat(30)}`,
  );
  try {
    await web.visit("/workshop?kind=novel", "new@example.com");
    const id = await web.page.evaluate(createNovel, texts);
    await web.visit(`/workshop?kind=novel&work=${id}`);
    await web.page.locator(".lpb-text").waitFor();
    const ours = await web.page.evaluate(timeActs, texts);
    // The route answers in place of the site, so the bare page has the same origin but none of the
    // site's scripts or styles.
    await web.page.route("**/bare", route => route.fulfill({ contentType: "text/html", body: BARE }));
    await web.visit("/bare");
    const bare = await web.page.evaluate(timeActs, texts);
    return [
      { name: "a letter in a novel of 300 chapters", unit: "ms", ours: median(ours.letter), bare: median(bare.letter) },
      { name: "another of its chapters", unit: "ms", ours: median(ours.chapter), bare: median(bare.chapter) },
      { name: "an undo in it", unit: "ms", ours: median(ours.undo), bare: median(bare.undo) },
    ];
  } finally {
    await web.close();
  }
}

const BARE = `<!doctype html><textarea style="inline-size: 612px; field-sizing: content; font-size: 17px"></textarea>`;

async function createNovel(texts: string[]): Promise<string> {
  const content = { chapters: texts.map((text, place) => ({ title: `第 ${place + 1} 夜`, text })) };
  const answer = await fetch("/api/ip/workshop", {
    method: "POST",
    headers: { authorization: `Bearer ${localStorage.getItem("brightmoor_token")}` },
    body: JSON.stringify({ kind: "novel", title: "守灯人", language: "zh-Hans", content, rights_confirmed: true }),
  });
  return (await answer.json()).data.work.id;
}

/** Runs in the page. From the act to its picture. */
async function timeActs(texts: string[]): Promise<Record<"letter" | "chapter" | "undo", number[]>> {
  // Looked up on each use, so that a field put in place by a change of chapter is found too.
  const field = () => document.querySelector(".lpb-text, body > textarea") as HTMLTextAreaElement;
  const rows = document.querySelectorAll<HTMLElement>(".lpb-rows li button");
  const undo = document.querySelector<HTMLElement>(".lpb-tools button");
  const show = (text = "") => {
    field().value = text;
  };
  const write = () => {
    field().focus();
    // Unlike setting the value, this command takes the browser's editing path, with its input
    // events and undo history.
    document.execCommand("insertText", false, "潮");
  };
  const time = async (act: (turn: number) => void, prepare = () => {}) => {
    const times: number[] = [];
    for (let turn = 1; turn <= 40; turn++) {
      prepare();
      // Waits for the picture of the preparation, so that its cost doesn't fall into the measured
      // act.
      await drawn();
      const startedAt = performance.now();
      act(turn);
      times.push((await drawn()) - startedAt);
    }
    return times;
  };
  if (!undo) show(texts[0]);
  // The three run in this order, each for 40 turns. Chapters start at the second row, so the first
  // click already leaves the first chapter. Before each undo a letter is typed, so there is
  // something to take back.
  return {
    letter: await time(write),
    chapter: await time(turn => (undo ? rows[turn]?.click() : show(texts[turn]))),
    undo: await time(() => (undo ? undo.click() : show(texts[0])), write),
  };
}
