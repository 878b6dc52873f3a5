// What a reply tells, and what it lists at its end: choices, figures, and the lines around them.

import { withoutStates } from "./plain-text";
import { relationshipText } from "./relationship-events";

/** A choice under its number or letter, whatever signs stand around that. Scenes also end with "23:47，有人敲门。" */
const CHOICE =
  /^[\s>*_（(【[]*(?:[选選][项項择擇]|行[动動])?([①-⑳]|(?:\d{1,2}|[A-F]|(?<=[选選][项項择擇])[一二三四五六])(?=[*_]*(?:[.、．:：)）】\]]|\ufe0f?\u20e3)(?!\d)))(?:[*_.、．:：)）】\]]|\ufe0f?\u20e3)*(.*)/;

/** Figures in a line, where an author's rules or the model have put other marks around them, or in a table. */
const FIGURES = /^[^：:\d]{1,12}[：:][^：:]{1,40}[|｜·][^：:]{1,12}[：:]|^[^。！？|｜]*(?:[|｜][^。！？|｜]*){2,}$/;

const ABOUT_LISTS =
  "[选選択]|行[动動]|可以|打算|[决決]定|回答|接下[来來]|下一步|[状狀][态態]|[属屬]性|[Oo]ption|[Cc]hoice|[Ss]tatus";

/** 【可选行动】, ### 你的选择, 📊 状态栏, 你可以： */
const HEADING = new RegExp(
  String.raw`^\s*(?:【|#|\*\*|\p{Extended_Pictographic}|(?=.*[：:]$))[^，。！？]{0,12}(?:${ABOUT_LISTS})[^，。！？]{0,8}$`,
  "u",
);

/** Below "墙上贴着守则：" or "箱子里有：" a list is a part of the story, and below "物品：" one of a panel. */
const INTRODUCTION = new RegExp(String.raw`^(?!.*(?:${ABOUT_LISTS})).*[^*_\s]{3}\p{Script=Han}[*_]*[：:][*_\s]*$`, "u");

/** Below the list many models ask for the choice: 请选择你的行动。どうしますか？或者…… */
const QUESTION =
  /^[\s（(*_]*(?:或|[Oo]r\b)|[?？][*_\s)）]*$|[选選][择擇]|[输輸]入|(?:你的|自由|其他)行[动動]|怎[么麼][做办辦]|\b[Cc]hoose\b|\byour (?:own )?(?:action|choice)/;

const EMPTY = /^(?:[\s>*_-]|```[a-z\d]*)*$/;
const isListed = (line: string): boolean =>
  [EMPTY, /^\s*[-*•▶►➤◆]\s/, CHOICE, FIGURES, HEADING].some(form => form.test(line));

/** A figure in a line for itself, after its name. Whoever speaks ends a sentence. */
const FIGURE = /^[\s>*_【[]*[^\s：:】\]*_][^：:】\]*_]{0,11}[*_]*[：:】\]](?!.*[。！？…!?])/;
/** Several people may write to each other without a full stop. A panel also tells what somebody thinks. */
const USUAL_FIGURE =
  /^[^\p{L}]*.{0,2}(?:[时時][间間刻]|日期|地[点點]|位置|天[气氣]|[状狀][态態]|心情|[内內]心|心[声聲]|想法|好感|生命|[体體]力|理智|金[币幣]|物品|任[务務]|等[级級]|HP|Time|Location|Health|Mood|시간|장소|날짜|상태|체력)[^，。：:]{0,4}[：:】\]]/u;

/**
 * Only what has come to pass in a reply, without what its player was offered at its end, and without its figures. Where there is
 * nothing else, as in a scene of "- “别动。”", it is what has come to pass.
 */
export function eventsIn(raw = ""): string {
  const { lines, end } = partsOf(raw);
  if (!INTRODUCTION.test(lines[end - 1] ?? "")) return lines.slice(0, end || lines.length).join("\n");
  // Choices may follow such a list at once.
  const list = lines.findIndex((line, at) => at >= end && !EMPTY.test(line));
  const choices = lines.findIndex((line, at) => at > list && /^[1A①一]$/.test(signOf(line) ?? ""));
  return lines
    .slice(0, choices < 0 ? lines.length : choices)
    .join("\n")
    .trimEnd();
}

/** The number or letter by which an action takes one of the choices that are listed. */
export const choiceSign = (action: string): string | undefined =>
  /^(?:我?选[择项]?)?\s*([\dA-F]+)[.、。]?$/.exec(action.trim().normalize("NFKC").toUpperCase())?.[1];

/** What it stands for where a model has listed the choices at the end of its reply. */
export function actionMeant(action: string, reply: string): string {
  const sign = choiceSign(action);
  if (!sign) return action;
  const { lines, end } = partsOf(reply);
  const choice = lines.slice(end).findLast(line => signOf(line) === sign) ?? "";
  return CHOICE.exec(choice)?.[2]?.replaceAll("**", "").trim() || action;
}

const signOf = (line: string): string | undefined => CHOICE.exec(line)?.[1]?.normalize("NFKC");

/** The lines of a reply, and where those end that aren't only listed. */
function partsOf(raw: string): { lines: string[]; end: number } {
  const lines = relationshipText(withoutStates(raw)).split("\n");
  const end = endOfStory(lines);
  const above = QUESTION.test(lines[end - 1] ?? "") ? endOfStory(lines.slice(0, end - 1)) : end;
  const isBelowList = lines.slice(above, end - 1).some(line => !EMPTY.test(line));
  return { lines, end: isBelowList ? above : end };
}

function endOfStory(lines: string[]): number {
  const end = 1 + lines.findLastIndex(line => !isListed(line));
  const isFigure = (line: string) => (FIGURE.test(line) || USUAL_FIGURE.test(line)) && !INTRODUCTION.test(line);
  const above = 1 + lines.slice(0, end).findLastIndex(line => !isListed(line) && !isFigure(line));
  return lines.slice(above, end).some(line => USUAL_FIGURE.test(line)) ? above : end;
}
