/*
 * Measures in the running application how long 2,000 added rows take to change language, and what
 * each piece of a growing reply costs. The driver only opens the appearance settings and visits
 * both languages once, and all timing happens inside the page. Each round goes from English to
 * French and back, then to Chinese, in which the rows are written, for the bare runs, and returns
 * to English so that the next round starts alike.
 */
import { drive } from "../tests/harness";
import type { Figure } from "./figure";

/** A page in another language, and a reply that grows meanwhile, each beside the bare change of the same texts. */
export async function benchLanguages(): Promise<Figure[]> {
  const { page, remove } = await drive();
  await page.click("#open-settings");
  await page.click("#settings-tab-appearance");
  const choose = async (language: string, title: string) => {
    // The translated heading shows that the new language has arrived, not only that it was picked.
    await page.selectOption("[data-setting=uiLanguage]", language);
    await page.locator(".l-settings h2", { hasText: title }).waitFor();
  };
  // From here on both languages are loaded.
  await choose("fr", "Paramètres");
  await choose("en", "Settings");
  const [whole, piece] = await page.evaluate(measure);
  await remove();
  return [
    { name: "2,000 rows in another language, drawn", unit: "ms", ...whole },
    { name: "one more piece of a streamed reply", unit: "µs", ...piece },
  ];
}

type Pair = Pick<Figure, "ours" | "bare">;

/** Runs in the page, which is in English. */
async function measure(): Promise<[whole: Pair, piece: Pair]> {
  const rounds = 9;
  const pieces = 300;
  const row = (n: number) => `
    <li><b translate="no">作品 ${n}</b><p class="l-muted">第 ${n} 回合</p>
    <button title="编辑">编辑</button><button>删除</button></li>`;
  const list = document.createElement("ul");
  list.innerHTML = Array.from({ length: 2000 }, (_, n) => row(n)).join("");
  const reply = document.createElement("p");
  reply.className = "wr-prose";
  document.getElementById("stage")?.append(list, reply);
  // The new rows are translated first.
  await null;

  const picker = document.querySelector("[data-setting=uiLanguage]") as HTMLSelectElement;
  // Two buttons per row make 4,000, with edit at the even places and delete at the odd ones.
  const buttons = [...list.querySelectorAll("button")];
  // Reading the box makes the browser work out style and layout at once. It doesn't wait for the
  // painting.
  const drawn = () => list.getBoundingClientRect();

  let started = 0;
  // The direction of the page is set just before its texts change.
  Object.defineProperty(document.documentElement, "dir", {
    // This property on the element itself hides the built-in one, so an assignment only starts the
    // clock and the direction doesn't change.
    set: () => {
      started = performance.now();
    },
  });
  const choose = async (language: string) => {
    const done = new Promise<void>(resolve => {
      // The observer is set up before the language changes and ends with the first batch of
      // changed texts in the list.
      new MutationObserver((_changes, observer) => {
        observer.disconnect();
        resolve();
      }).observe(list, { subtree: true, characterData: true });
    });
    picker.value = language;
    // Setting the value from a script fires no event, so the change is announced by hand. It
    // bubbles, to reach listeners further up.
    picker.dispatchEvent(new Event("change", { bubbles: true }));
    await done;
    drawn();
    return performance.now() - started;
  };
  // The bare counterpart of choose: sets the language attribute and one label on all buttons, then
  // forces the same layout.
  const write = (language: string, label: string) => {
    const from = performance.now();
    document.documentElement.lang = language;
    for (const button of buttons) (button.firstChild as Text).data = label;
    drawn();
    return performance.now() - from;
  };
  const grow = async () => {
    const from = performance.now();
    for (let n = 0; n < pieces; n++) {
      reply.append("潮水退去，");
      // Here the page's observers run.
      await null;
    }
    // Emptied within the timed part, so that each run starts from an empty reply. 6 ms for 300
    // pieces come out as 20 µs each.
    reply.replaceChildren();
    return ((performance.now() - from) * 1000) / pieces;
  };

  const times = { ours: [] as number[], bare: [] as number[], observed: [] as number[], alone: [] as number[] };
  for (let round = 0; round < rounds; round++) {
    // French first, then English, so the reply that follows grows on an English page.
    times.ours.push(await choose("fr"), await choose("en"));
    times.observed.push(await grow());
    await choose("zh");
    times.bare.push(write("fr", "Modifier"), write("en", "Edit"));
    times.alone.push(await grow());
    // The bare runs left the same word on all buttons. The Chinese texts are put back, so that the
    // page has them to translate again.
    for (const [at, button] of buttons.entries()) (button.firstChild as Text).data = at % 2 ? "删除" : "编辑";
    await choose("en");
  }
  // The shortest run counts, as the one least disturbed by other work.
  return [
    { ours: Math.min(...times.ours), bare: Math.min(...times.bare) },
    { ours: Math.min(...times.observed), bare: Math.min(...times.alone) },
  ];
}
