import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { type LanguageTexts, normalizeUiLanguage, uiDirection } from "./languages";
import { authText, languageFiles, loadLanguage, realmText, titleText, translateUi } from "./site-texts";
import { texts as chinese } from "./zh-Hans";

await loadLanguage("en");

const codes: [value: unknown, code: string, direction: string][] = [
  ["zh", "zh-Hans", "ltr"],
  ["ZH_tw", "zh-Hans", "ltr"],
  ["zhhans", "zh-Hans", "ltr"],
  [" en-GB ", "en", "ltr"],
  ["pt_BR", "pt", "ltr"],
  ["AR", "ar", "rtl"],
  ["ur_PK", "ur", "rtl"],
  ["ko", "zh-Hans", "ltr"],
  ["", "zh-Hans", "ltr"],
  [null, "zh-Hans", "ltr"],
];
test.each(codes)("the code %j means %s, written %s", (value, code, direction) => {
  expect(normalizeUiLanguage(value)).toBe(code);
  expect(uiDirection(value)).toBe(direction);
});

test("texts are found in the language that is asked for, and else as given", () => {
  expect(translateUi("en-US", "lottery")).toBe("Check in");
  expect(translateUi("zh", "ip.status.in_review")).toBe("待审核");
  // A language that hasn't been loaded.
  expect(translateUi("hi", "explore")).toBe("探索");
  expect(translateUi("en", "toString")).toBe("toString");
  expect(translateUi("en", "unknown", "{n} left")).toBe("{n} left");
  expect(translateUi("en", "unknown", { n: 3 }, "{n} of {all}")).toBe("3 of {all}");
  expect(translateUi("en", "explore", "Something else")).toBe("Explore");
  expect(authText("signup", "en")).toBe("Create account");
  expect(authText("signup", "xx")).toBe("创建账号");
  expect(titleText("free", "en", { count: 3 })).toBe("3 free replies left today");
  expect(titleText("free", "zh-Hans")).toBe("主回复今日剩余免费  次");
  expect(titleText("retry", "en-GB")).toBe("重新打开");
  expect(["en_GB", "ko", "", "zh_TW", undefined].map(code => realmText("retry", code))).toEqual([
    "Try again",
    "Try again",
    "Try again",
    "重新加载",
    "重新加载",
  ]);
});

const placeholders = (text = "") => text.match(/\{\w+\}/g)?.sort() ?? [];
const named = (tables: Partial<LanguageTexts>) =>
  Object.entries(tables).flatMap(([table, texts]) =>
    Object.entries(texts).map(([key, text]): [name: string, text: string] => [`${table}/${key}`, text]),
  );
const inChinese = new Map(named(chinese));
/** What shows before any script has come. */
const splash = readFileSync("site/web/index.html", "utf8");
test.each(Object.entries(languageFiles))(
  "%s has words everywhere, with the Chinese placeholders",
  async (code, read) => {
    expect(splash).toContain(`<p lang="${code}"`);
    for (const [name, text] of named((await read()).texts)) {
      expect(text.trim(), name).not.toBe("");
      expect(placeholders(text), name).toEqual(placeholders(inChinese.get(name)));
    }
  },
);
