import type { TaskSource } from "../../contract/office";
import { html, type Markup } from "../../kit/markup";

/** What stands beside a text. Of what stood there once, maybe only the names are known. */
type Material = Pick<TaskSource, "name"> & Partial<TaskSource>;

/**
 * [S1:L3] leads from a text to the third line of the first material beside it. Where others stand there, or other lines, it
 * would lead to other words: a text that goes elsewhere, or whose materials change, goes through one of these functions.
 */
export const citation = (source: number, line?: number): string => `[S${source}${line ? `:L${line}` : ""}]`;

/** A carriage return before a line feed belongs to the break. */
export const linesOf = (text: string): string[] => text.split(/\r?\n/);

/** Models also write several lines, or a stretch of them, into one. */
const CITATION = String.raw`\[S\d[\dSL:,，、;；~～–—至到\- ]*\]`;
/** They may have other brackets, and in Chinese texts Chinese ones and colons. */
const CITED_LINES = /[[【［(（]S\d+[:：] ?L\d[\dSL:：,，、;；~～–—至到\- ]*[\]】］)）]/g;

/**
 * Each line that is cited gets a citation of its own, which can be followed. A source that is named among lines is cited by
 * its first.
 */
export const withSingleCitations = (text: string): string =>
  text.replace(CITED_LINES, cited => {
    let source = 0;
    const place = /(?:S(\d+)(?:[:：] ?L?(\d+))?|L?(\d+))(?: *[,，、;；] *)?/g;
    return cited.slice(1, -1).replace(place, (_place, named, line, another = 1) => {
      source = Number(named ?? source);
      return citation(source, Number(line ?? another));
    });
  });

/** What a material says. A file that cites others is an exported deliverable. */
export const wordsOf = ({ text, path }: { text: string; path?: string }): string => (path ? uncited(text) : text);

/** A source as models see it: before each line stands the citation that leads back to it. */
export const numbered = (source: Pick<TaskSource, "text" | "path">, index: number): string =>
  linesOf(wordsOf(source))
    .map((line, at) => `${citation(index + 1, at + 1)} ${line}`)
    .join("\n");

/** A file stays the same when it changes, and a row of a workbook, such as "A5=灯", when others come before it. */
function findable({ name, path = "", text = "" }: Material): { name: string; lines: string[] } {
  const words = uncited(text);
  const rows = /\.xlsx$/i.test(path) ? words.replace(/(^|[\t:])([A-Z]{1,3})\d{1,7}(?=[:=])/gm, "$1$2") : words;
  return { name: path || `${name}\n${words}`, lines: linesOf(rows) };
}

export const citationsIn = (text: string) => text.matchAll(/\[S(\d+)(?::L(\d+))?\]/g);

/** Whether a citation leads somewhere. One without a line means the whole source. */
export function leadsInto(sources: Pick<TaskSource, "text">[]): (source?: string, line?: string) => boolean {
  const lineCounts = sources.map(({ text }) => linesOf(text).length);
  return (source, line = "1") => Number(line) >= 1 && Number(line) <= (lineCounts[Number(source) - 1] ?? 0);
}

/** Escapes a text and turns the citations that lead somewhere into buttons. */
export function renderCitations(sources: Pick<TaskSource, "text">[]): (text: string) => Markup {
  const leadsTo = leadsInto(sources);
  return text =>
    html`${text.split(/(\[S\d+:L\d+\][\p{Pe}\p{Pf}\p{Po}]{0,3})/u).map((piece, at) => {
      const [, name, source, line, end] = (at % 2 === 1 && /^(\[S(\d+):L(\d+)\])(.*)$/.exec(piece)) || [];
      return leadsTo(source, line)
        ? html`<span class="of-cited"><button type="button" class="of-cite" data-act="cite" data-id="${Number(source)},${Number(line)}">${name}</button>${end}</span>`
        : piece;
    })}`;
}

const NEIGHBOURS = `${CITATION}(?:(?: and |[ 、/~～–—至到和与及-]*)${CITATION})*`;
/** Behind a comma a citation belongs to those before it only where its clause says no more. */
const CITATIONS = `${NEIGHBOURS}(?: *[,，;；] *${NEIGHBOURS}(?= *(?:$|[\\n。，；：！？,.;:!?)）】|])))*`;
const CITED = new RegExp(
  `(?<![ \\t])([ \\t]*)(?:[（(【] *${CITATIONS} *[)）】]|(${CITATIONS})(?: (?=\\p{sc=Han}))?)`,
  "gu",
);
/** Behind these a sentence goes on with what it speaks of. */
const WANTING = new Set(
  `根据 依据 据 按 按照 参照 对照 依照 基于 来自 出自 摘自 取自 源自 见 参见 参阅 例如 如 以 由 由于 对于 关于 从 自 在 于 比 高于 低于
  和 与 而 但 但是 因此 其中 compare to in on of see per from by under with than and but while whereas`.split(/\s+/),
);
const words = new Intl.Segmenter("zh", { granularity: "word" });
/** These do so only where their clause begins: in "两年对比 [S1:L3]" it is complete. */
const OPENING = /(?:^|[^\p{L}\p{N}]|[再并可请应需也])(?:对比|相比|比较|参考|引用|结合|综合|核对|查阅|来源)$/u;
/** What a source does, or what of it is meant. */
const GOING_ON =
  /^ ?(?:称|说|为|是|则|也|都|均|未|没有|不同|一致|的|中|里|第|写|记|载|列|显示|指出|提到|提出|规定|约定|要求|认为|给出|(?:says?|shows?|states?|gives?|reports?|puts|is|has)\b)/;

/** At its beginning, behind a pause, or behind a word that wants another one, a sentence speaks of the source itself. */
function speaksOf(before: string, after: string): boolean {
  const text = before.replace(/[*_]* *$/, "");
  const last = Array.from(words.segment(text), ({ segment }) => segment.toLowerCase()).at(-1) ?? "";
  if (WANTING.has(last) || OPENING.test(text)) return true;
  if (/(?:(?:^|\n)(?:[-*>#]+ |\d+\. )*|[|：:、（(—–])[*_]* *$/.test(before)) return true;
  // "。[S1:L3] 称雾" begins a clause, "。[S1:L3] 费用持平" still belongs to the one before.
  return /[，。；！？,.;!?]$/.test(text) && GOING_ON.test(after);
}

/** "符合 [S1:L3] 的要求" needs its source, "收入 9 万 [S1:L3] 与支出不符" doesn't, and both read well with it in brackets. */
const isWithin = (before: string, after: string): boolean =>
  /[\p{L}\p{N}%][*_]* *$/u.test(before) && /^ ?[\p{L}\p{N}]/u.test(after);

/**
 * Takes texts to where others stand beside them, or nothing: a citation follows its line. One that nobody would find goes,
 * and where a sentence speaks of it, its source is named, if any is known.
 */
function carry(from: Material[], to: Material[], isCited = (_run: string) => true): (text: string) => string {
  const [known, now] = to.length > 0 ? [from.map(findable), to.map(findable)] : [[], []];

  function placeNow(source: number, line: number): string {
    const { name, lines = [] } = known[source - 1] ?? {};
    const at = now.findIndex(one => one.name === name);
    const places = now[at]?.lines.flatMap((words, place) => (words === lines[line - 1] ? [place + 1] : [])) ?? [];
    // Of several that say the same, nobody knows which one it was.
    const place = places.includes(line) ? line : places.length === 1 && places[0];
    return place ? citation(at + 1, place) : "";
  }

  /** What is left of several citations, without the signs that joined them to others. */
  function follow(run: string): string {
    const [before = "", ...pieces] = withSingleCitations(run).split(/(\[S\d+(?::L\d+)?\])/);
    let kept = "";
    for (let at = 0; at < pieces.length - 1; at += 2) {
      const [, source, line] = /S(\d+):L(\d+)/.exec(pieces[at] ?? "") ?? [];
      const there = line && placeNow(Number(source), Number(line));
      if (there) kept += (kept && pieces[at - 1]) + there;
    }
    return kept && before + kept + pieces.at(-1);
  }

  return text => {
    const [open, close, comma, aside, end] = /\p{sc=Han}/u.test(text) ? "《》、（）" : ["“", "”", ", ", " (", ")"];
    return text.replace(CITED, (run, blank: string, cited: string | undefined, at: number) => {
      const kept = isCited(run) ? follow(run) : run;
      if (kept) return kept;
      const before = text.slice(Math.max(0, at - 30), at + blank.length);
      const after = text.slice(at + run.length, at + run.length + 9);
      const gap = /\p{sc=Han} *$/u.test(before) ? "" : blank;
      const numbers = new Set(cited?.match(/(?<=S)\d+/g));
      const names = [...numbers].map(number => from[Number(number) - 1]?.name.replace(/\.[a-z]+$/i, "") ?? "资料");
      const named = names.map(name => open + name + close).join(comma);
      if (from.length > 0 && named) {
        if (speaksOf(before, after)) return gap + named;
        if (isWithin(before, after) && !names.some(name => before.trimEnd().endsWith(name))) return aside + named + end;
      }
      // Without its blank, "- " would begin no list.
      return /^[^\s，。、；：！？,.;:!?)）|]/.test(after) ? gap : "";
    });
  };
}

/** A text for others, who have none of its sources, or other ones. */
export const withoutCitations = (text: string, sources: Material[], others: Material[] = []): string =>
  carry(sources, others)(text);

/** "[S2]" may also be somebody's own number. */
const citesLine = (run: string): boolean => run.includes(":L");

/** A text from elsewhere: what it cites has other numbers here, or isn't here. */
export const uncited = carry([], [], citesLine);

/** Materials as they are now. A deliverable among them goes on citing lines of the others. */
export function citedAnew(known: TaskSource[], now: TaskSource[]): TaskSource[] {
  const carried = carry(known, now, citesLine);
  return now.map(source => (source.path ? source : { ...source, text: carried(source.text) }));
}
