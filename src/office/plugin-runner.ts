import type { MaterialPlugin, PluginDefinition } from "../../contract/office";
import { startOf } from "../../story/plain-text";
import { citation, linesOf, wordsOf } from "./citations";
import { isTableKind, kinds } from "./office-store";

export interface Material {
  name: string;
  text: string;
  /** Of a file. */
  path?: string;
  /** The material's place in the task, from 0, where the plugin sees only some of the task's materials. */
  sourceIndex?: number;
}

type Runnable = Omit<PluginDefinition, "type" | "version"> | MaterialPlugin;

/** What a plugin finds in the materials, each fact with the citation of its line. It reads nothing else. */
export function runPlugin(plugin: Runnable, materials: Material[]): string {
  if (plugin.permission !== "selected-material" || !kinds.has(plugin.kind)) throw new Error("插件不具备运行权限");
  const sources = materials.map((material, at) => ({
    name: material.name,
    text: wordsOf(material),
    number: (material.sourceIndex ?? at) + 1,
  }));
  switch (plugin.kind) {
    case "outline":
      return shown(sources.flatMap(source => pickLines(source, () => true).slice(0, 3)));
    case "numbers":
      return searchLines(sources, line => /[0-9]/.test(line));
    case "keywords": {
      const words = plugin.keywords.map(word => word.toLowerCase());
      return searchLines(sources, line => {
        const text = line.toLowerCase();
        return words.some(word => text.includes(word));
      });
    }
    case "stats":
      return sources
        .map(({ name, text, number }) => `${citation(number)} ${name}：${text.length} 字符，${linesOf(text).length} 行`)
        .join("\n");
    case "csvsum":
      return sumTables(readTables(plugin, sources));
    case "csvcompare":
      return compareTables(readTables(plugin, sources));
  }
}

/** A search that has found nothing says little without its words. */
export const toolName = ({ name, kind, keywords }: Pick<MaterialPlugin, "name" | "kind" | "keywords">): string =>
  kind === "keywords" ? `${name}（${keywords.join("、")}）` : name;

interface Source {
  name: string;
  text: string;
  /** By which it is cited. */
  number: number;
}

const shown = (lines: string[]): string => lines.join("\n") || "未找到匹配行。";

/** How many more lines there are is said, or whoever reads them would take them for all. */
function first(most: number, lines: string[], where = ""): string[] {
  const rest = lines.length - most;
  return rest > 0 ? [...lines.slice(0, most), `${where}另有 ${rest} 行没有列出`] : lines;
}

const searchLines = (sources: Source[], isWanted: (line: string) => boolean): string =>
  shown(sources.flatMap(source => first(12, pickLines(source, isWanted), `${citation(source.number)} `)));

const pickLines = ({ text, number }: Source, isWanted: (line: string) => boolean): string[] =>
  linesOf(text).flatMap((line, at) =>
    line.trim() !== "" && isWanted(line) ? [`${citation(number, at + 1)} ${startOf(line, 350)}`] : [],
  );

interface Group {
  sum: number;
  references: string[];
}

interface Tables {
  /** The materials that have both headers, each with its own groups. */
  tables: { name: string; groups: Map<string, Group> }[];
  /** Over all materials, in the order in which they first appear. */
  groups: Map<string, Group>;
  issues: string[];
}

function readTables({ groupBy, sumBy }: Runnable, sources: Source[]): Tables {
  const found: Tables = { tables: [], groups: new Map(), issues: [] };
  for (const { name, text, number } of sources) {
    const [firstLine = ""] = text.split("\n", 1);
    // A letter begins with "Dear Sir," and may have a single quotation mark, as for inches.
    const isTable = [",", groupBy, sumBy].every(part => firstLine.includes(part ?? ""));
    if (!isTable && !/\.csv$/i.test(name)) continue;
    const [header, ...records] = csvRecords(text);
    const groupAt = header?.values.indexOf(groupBy ?? "") ?? -1;
    const sumAt = header?.values.indexOf(sumBy ?? "") ?? -1;
    if (groupAt < 0 || sumAt < 0) continue;
    const table = { name, groups: new Map<string, Group>() };
    found.tables.push(table);
    for (const { line, values } of records) {
      if (values.every(value => value.trim() === "")) continue;
      const reference = citation(number, line);
      const key = values[groupAt]?.trim();
      const amount = values[sumAt]?.trim();
      if (key && amount && Number.isFinite(Number(amount)))
        for (const groups of [found.groups, table.groups]) add(groups, key, Number(amount), reference);
      else found.issues.push(`待确认 ${reference} 缺少分组或数值`);
    }
  }
  return found;
}

function add(groups: Map<string, Group>, key: string, amount: number, reference: string): void {
  const group = groups.get(key) ?? { sum: 0, references: [] };
  groups.set(key, group);
  group.sum += amount;
  group.references.push(reference);
}

/** Without the dust that binary fractions leave: 0.1 and 0.2 make 0.3. */
const shownSum = (sum: number): string => String(Number(sum.toPrecision(12)));

function sumTables({ groups, issues }: Tables): string {
  const sums = [...groups].map(
    ([key, { sum, references }]) => `${key}：${shownSum(sum)} ${references.slice(0, 12).join(" ")}`,
  );
  return [...sums, ...first(20, issues, "待确认 ")].join("\n") || "没有匹配表头的 CSV 材料。";
}

function compareTables({ tables, groups, issues }: Tables): string {
  if (tables.length < 2) return "多表核对需要两份含相同分组和数值表头的 CSV 材料。";
  const rows = [...groups.keys()].map(key => {
    const parts = tables.map(table => ({ name: table.name, group: table.groups.get(key) }));
    const first = parts[0]?.group;
    const isSame = parts.every(({ group }) => first && group && Math.abs(group.sum - first.sum) < 1e-8);
    const sums = parts.map(({ name, group }) =>
      group ? `${name} ${shownSum(group.sum)} ${group.references.slice(0, 5).join(" ")}` : `${name} 缺少分组`,
    );
    return `${isSame ? "一致" : "待确认差异"} · ${key}：${sums.join(" / ")}`;
  });
  return [...rows, ...issues].join("\n") || "没有可比较的数据行。";
}

interface CsvRecord {
  /** On which the record starts, from 1. */
  line: number;
  values: string[];
}

export function csvRecords(text: string): CsvRecord[] {
  const records: CsvRecord[] = [];
  let isQuoted = false;
  let line = 1;
  let record: CsvRecord = { line, values: [] };
  let cell = "";
  const endRecord = () => {
    record.values.push(cell.replace(/\r$/, ""));
    records.push(record);
    cell = "";
  };
  for (let at = 0; at < text.length; at++) {
    const sign = text[at];
    if (sign === "\n") line++;
    if (sign === '"') {
      if (isQuoted && text[at + 1] === '"') {
        cell += '"';
        at++;
      } else isQuoted = !isQuoted;
    } else if (sign === "," && !isQuoted) {
      record.values.push(cell);
      cell = "";
    } else if (sign === "\n" && !isQuoted) {
      endRecord();
      record = { line, values: [] };
    } else cell += sign;
  }
  if (isQuoted) throw new Error("CSV 引号未闭合");
  endRecord();
  return records;
}

export interface SelfTest {
  ok: boolean;
  sample: string;
  expected: string;
  output: string;
}

/** Runs a plugin over its own example, or over one of its kind. */
export function selftestPlugin(plugin: Runnable): SelfTest {
  const [sample, expected] = plugin.example ? [plugin.example, plugin.expects ?? ""] : usualTest(plugin);
  const materials = [{ name: isTableKind(plugin.kind) ? "自测.csv" : "自测样例", text: sample }];
  if (plugin.kind === "csvcompare") materials.push({ name: "对照.csv", text: sample });
  const output = runPlugin(plugin, materials);
  return { ok: output.includes(expected), sample, expected, output };
}

export function usualTest({ kind, keywords, groupBy, sumBy }: Runnable): [sample: string, expected: string] {
  const word = keywords[0] || "检索";
  const table = `${groupBy || "部门"},${sumBy || "金额"}\n财务,11\n财务,7`;
  switch (kind) {
    case "outline":
      return ["周报材料\n第二行", "周报材料"];
    case "numbers":
      return ["数字 42", "42"];
    case "keywords":
      return [word, word];
    case "stats":
      return ["记录", "1 行"];
    case "csvsum":
      return [table, "财务：18"];
    case "csvcompare":
      return [table, "一致 · 财务"];
  }
}
