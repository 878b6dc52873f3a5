// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { initialExploreView, readExploreView } from "./explore-view";

const KEY = "ltxy-explore-view-v1";
const fresh = { ranking: "recommended", query: "", genre: "", page: 1, scroll: 0 };
const whole = { ranking: "favorite", query: "海港", genre: "悬疑", page: 3, scroll: 800 };

const stored: [text: string, view: object][] = [
  [JSON.stringify(whole), whole],
  ["", fresh],
  ["{", fresh],
  ['{"ranking":"toString","genre":"言情","query":7,"page":"x","scroll":-4}', fresh],
  [`{"query":"${"海".repeat(300)}","page":-1}`, { ...fresh, query: "海".repeat(200) }],
  ['{"page":20000,"scroll":200000}', { ...fresh, page: 10_000, scroll: 100_000 }],
];
test.each(stored)("%s is read as a view that the page can show", (text, view) => {
  sessionStorage.setItem(KEY, text);
  expect(readExploreView()).toEqual(view);
});

const addresses: [address: string, view: object][] = [
  ["/", whole],
  ["/?ranking=daily", whole],
  ["/?ranking=favorite", whole],
  ["/?ranking=history", { ...whole, ranking: "history", page: 1 }],
];
test.each(addresses)("%s opens the list that it names", (address, view) => {
  sessionStorage.setItem(KEY, JSON.stringify(whole));
  history.replaceState(null, "", address);
  expect(initialExploreView()).toEqual(view);
});

test("what a guest looked for stays when they sign in, and what a reader did is for nobody else", () => {
  history.replaceState(null, "", "/");
  sessionStorage.setItem(KEY, JSON.stringify(whole));
  expect(readExploreView("alan")).toEqual(whole);
  sessionStorage.setItem(KEY, JSON.stringify({ ...whole, reader: "alan" }));
  expect([readExploreView("alan"), readExploreView("bei"), readExploreView()]).toEqual([whole, fresh, fresh]);
});
