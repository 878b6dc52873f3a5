import { type Chat, instructed } from "../contract/chat";
import { keptBeside } from "../contract/kept-beside";
import type { Fields } from "../contract/loose-values";
import type { Novel } from "../contract/novel";
import { unescaped } from "../contract/sign-names";
import { endOf, withoutNumber } from "../story/plain-text";

const PIECE_LENGTH = 6000;
const LEAD_IN_LENGTH = 1300;

/** The running calls of a save or stored novel, by job id. */
const jobsOf = keptBeside((_owner: object) => new Map<string, AbortController>());

export const stopPolishing = (owner: object, job: unknown): void => jobsOf(owner).get(String(job))?.abort();

const INSTRUCTION =
  "把玩家这条时间线的行动与剧情整理为可出版的连贯小说。保留原作语言、已有视角、人物、事件、对话与结局，融入玩家抉择，删去界面用语，不虚构后续剧情。仅返回当前片段的完整小说正文，不要增添标题或说明。";

/** What was played speaks of one person in two ways, which a model would take for two. */
export const PLAYED = "整理自互动故事：玩家行动里的「我」和叙述里的「你」是同一个人。";

/** Has a chapter rewritten piece by piece. Nothing is stored: the editor decides what becomes of the text. */
export async function polish(
  chat: Chat,
  owner: object,
  novel: Novel,
  { id, text, job, title, preceding }: Fields,
  signal: AbortSignal | undefined,
): Promise<string> {
  const at = novel.chapters.findIndex(chapter => chapter.id === id);
  const chapter = novel.chapters[at];
  if (!chapter || typeof text !== "string" || !text.trim()) throw new Error("本章还没有可整理的正文。");
  if (typeof job !== "string" || !/^[A-Za-z0-9-]{1,80}$/.test(job)) throw new Error("本次整理的编号无效。");
  const jobs = jobsOf(owner);
  if (jobs.has(job)) throw new Error("此章节正在整理。");

  const control = new AbortController();
  const stop = () => control.abort();
  signal?.addEventListener("abort", stop);
  if (signal?.aborted) stop();
  jobs.set(job, control);
  const refuseWhenStopped = () => {
    if (control.signal.aborted) throw new Error("整理已停止。");
  };
  try {
    let leadIn = endOf(
      typeof preceding === "string" ? preceding : (novel.chapters[at - 1]?.text ?? ""),
      LEAD_IN_LENGTH,
    );
    const polished: string[] = [];
    for (const piece of polishPieces(text)) {
      refuseWhenStopped();
      const about = { 作品: novel.title, 来源: PLAYED, 本章: title || chapter.title, 衔接前文: leadIn };
      const task = { ...about, 当前片段: piece };
      let isCut = false;
      const answer = await chat({
        purpose: "create",
        stream: false,
        signal: control.signal,
        maxTokens: 10_000,
        onCut: () => (isCut = true),
        messages: instructed(INSTRUCTION, JSON.stringify(task)),
      });
      refuseWhenStopped();
      const result = withoutTitle(unescaped(answer), String(title || chapter.title));
      if (!result) throw new Error("模型没有返回正文，原稿已保留。");
      // In the place of the whole piece it would take the rest out of the chapter.
      if (isCut) throw new Error("模型没有把这一章写完，原稿已保留。请换一个上下文和输出更长的模型。");
      polished.push(result);
      leadIn = endOf(result, LEAD_IN_LENGTH);
    }
    return polished.join("\n\n");
  } finally {
    jobs.delete(job);
    signal?.removeEventListener("abort", stop);
  }
}

/** Many models begin a chapter with its title, whatever they are told. */
export function withoutTitle(answer: string, title = ""): string {
  const [first = "", ...rest] = answer.trim().split("\n");
  const line = first.replace(/^[#*\s]+|[*\s]+$/g, "");
  const name = withoutNumber(line);
  const isTitle = name !== line || (name && name === withoutNumber(title));
  return (isTitle && rest.join("\n").trim()) || answer.trim();
}

/** Cuts a long text after a line break where there is one. Blank pieces would only make the model invent something. */
export function polishPieces(text: string): string[] {
  const characters = Array.from(text);
  const pieces: string[] = [];
  for (let from = 0; from < characters.length; ) {
    let end = characters.length;
    if (end - from > PIECE_LENGTH) {
      const lineBreak = characters.lastIndexOf("\n", from + PIECE_LENGTH);
      end = lineBreak > from ? lineBreak + 1 : from + PIECE_LENGTH;
    }
    pieces.push(characters.slice(from, end).join(""));
    from = end;
  }
  return pieces.filter(piece => piece.trim());
}
