import { expect, test } from "vitest";
import { central } from "./locale-central";
import { east } from "./locale-east";
import { en } from "./locale-en";
import { settingsLabels } from "./locale-settings";
import { west } from "./locale-west";

const latin = /^[^\p{Script=Han}\p{Script=Kana}\p{Script=Arabic}]+$/u;
const cyrillic = /^(?=.*\p{Script=Cyrillic})[^\p{Script=Han}]+$/u;
const arabic = /^(?=.*\p{Script=Arabic})[^\p{Script=Han}]+$/u;
const devanagari = /^(?=.*\p{Script=Devanagari})[^\p{Script=Han}]+$/u;
const japanese = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u;

const tables: [lang: string, table: Map<string, string>, size: number, script: RegExp][] = [
  ["en", en, 523, latin],
  ["fr", west.fr, 523, latin],
  ["es", west.es, 523, latin],
  ["pt", west.pt, 523, latin],
  ["de", central.de, 523, latin],
  ["ru", central.ru, 523, cyrillic],
  ["ar", central.ar, 523, arabic],
  ["ja", east.ja, 586, japanese],
  ["hi", east.hi, 586, devanagari],
  ["ur", east.ur, 586, arabic],
];

for (const [lang, table, size, script] of tables) {
  const settings = settingsLabels(lang);

  test(`${lang} has a text for every label`, () => {
    expect(table.size).toBe(size);
    expect([...en.keys()].filter(key => !table.has(key))).toEqual([]);
    expect(settings.size).toBe(83);
    expect([...settings.keys()].filter(key => en.has(key))).toEqual([]);
    expect(new Set([...table.keys(), ...settings.keys()]).size).toBe(size === 586 ? 667 : 606);
  });

  test(`${lang} texts are plain and in their own script`, () => {
    const texts = [...table, ...settings];
    // A stray separator, line break or mark-up would show up in a button.
    const broken = texts.filter(pair => pair.some(text => !text || text !== text.trim() || /[|~<>{}\n]/.test(text)));
    expect(broken).toEqual([]);
    expect(texts.filter(([, text]) => !script.test(text))).toEqual([]);
  });
}

test("Chinese and unknown languages have no settings labels", () => {
  expect(settingsLabels("zh").size).toBe(0);
  expect(settingsLabels("ko").size).toBe(0);
});

test("pages keep their names", () => {
  const pages = ["汐屿轮回", "vozi", "澜庭办公", "创作", "澜庭汐屿"];
  const names = tables.map(([lang, table]) => [lang, ...pages.map(page => table.get(page))]);
  expect(names).toEqual([
    ["en", "Worlds", "Companions", "Workspace", "Create", "Lanting Worlds"],
    ["fr", "Mondes", "Compagnons", "Espace de travail", "Créer", "Lanting Worlds"],
    ["es", "Mundos", "Compañeros", "Espacio de trabajo", "Crear", "Lanting Worlds"],
    ["pt", "Mundos", "Companheiros", "Área de trabalho", "Criar", "Lanting Worlds"],
    ["de", "Welten", "Gefährten", "Arbeitsbereich", "Erstellen", "Lanting Worlds"],
    ["ru", "Миры", "Спутники", "Рабочая область", "Создание", "Миры Ланьтин"],
    ["ar", "العوالم", "الرفاق", "مساحة العمل", "إنشاء", "عوالم لانتينغ"],
    ["ja", "汐屿輪廻", "絆のチャット", "ワークスペース", "創作", "澜庭汐屿"],
    ["hi", "विश्व यात्रा", "साथियों से बातचीत", "कार्यस्थान", "रचना", "लानटिंग संसार"],
    ["ur", "جہانوں کا سفر", "ساتھیوں سے گفتگو", "کام کی جگہ", "تخلیق", "لان ٹنگ جہان"],
  ]);
});

test("the file extension keeps its dot in front in Arabic", () => {
  expect(central.ar.get("导出 .ltworld")).toBe("تصدير \u200e.ltworld");
  const marked = tables.flatMap(([lang, table]) =>
    [...table, ...settingsLabels(lang)].filter(([, text]) =>
      /[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/.test(text),
    ),
  );
  expect(marked).toHaveLength(1);
});

test("every word for a failed task is the same in German", () => {
  for (const key of ["执行失败", "失败", "已失败"]) expect(central.de.get(key)).toBe("Fehlgeschlagen");
});

test("settings labels come from their language's column", () => {
  expect(settingsLabels("en").get("书架范围")).toBe("Shelf collection");
  expect(settingsLabels("ja").get("把故事里遇见的人留下")).toBe("物語で出会った人と、もう一度");
  expect(settingsLabels("ur").get("调用失败")).toBe("درخواست ناکام");
});
