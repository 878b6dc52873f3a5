import type { Cut } from "../../contract/bridge";
import { cutText } from "../../contract/chat";
import type { Bond, BondMessage } from "../../contract/library";
import { failureText } from "../../kit/failures";
import type { PageContext } from "../../kit/page-context";
import { bondRequest, stamp, uid } from "../../story/world-engine";
import { type Reply, workOf } from "./bonds-page";

type Context = Pick<PageContext, "db" | "save" | "toast" | "writes"> & { api: Pick<PageContext["api"], "chat"> };

const PARTIAL_SAVE_MS = 900;

export const replyTo = (bond: Bond): Reply | undefined => workOf(bond).reply;

/** Until there are further letters. */
export function lastFailure(bond: Bond): string | undefined {
  const { failure } = workOf(bond);
  return failure?.letterId === bond.messages.at(-1)?.id ? failure?.sentence : undefined;
}

interface SendOptions {
  /** Receives the reply so far. */
  onText?(text: string): void;
  now?(): number;
}

/**
 * Sends what stands in the draft. Whatever happens, what was written and what has come of the reply stay with the
 * person it was written to.
 */
export async function sendDraft(ctx: Context, bond: Bond, { onText, now = Date.now }: SendOptions = {}): Promise<void> {
  const draft = bond.draft ?? "";
  const text = draft.trim();
  if (!text) throw new Error("先写一条消息");
  const reply = begin(bond, new AbortController());
  const { signal } = reply.abort;
  let lastSaved = 0;
  try {
    const onChunk = (delta: string) => {
      // Before its first word a model may write line breaks, which are nothing to keep when it stops there.
      reply.text = (reply.text + delta).trimStart();
      bond.replyDraft = reply.text;
      onText?.(reply.text);
      if (now() - lastSaved <= PARTIAL_SAVE_MS) return;
      lastSaved = now();
      ctx.save(bond).catch(() => {});
    };
    const onCut = (cut: Cut) => ctx.toast(cutText(cut));
    const answer = await ctx.api.chat({ ...bondRequest(bond, text), signal, onChunk, onCut });
    if (signal.aborted) return;
    bond.replyDraft = answer;
    // What was dictated meanwhile is not part of what was sent.
    const rest = () =>
      bond.draft?.startsWith(draft) ? bond.draft.slice(draft.length).trimStart() : (bond.draft ?? "");
    await appendPair(ctx, bond, [text, answer], "model", rest);
  } catch (error) {
    if (signal.aborted) return;
    const failure = (error as Error).message ? error : new Error("发送失败，输入已保留");
    workOf(bond).failure = { letterId: bond.messages.at(-1)?.id, sentence: failureText(failure) };
    throw failure;
  } finally {
    workOf(bond).reply = undefined;
    ctx.save(bond).catch(() => {});
  }
}

/** One exchange for the assistant's window. It keeps no half turn, and leaves the page's own draft alone. */
export async function companionChat(ctx: Context, bond: Bond, text: string, abort: AbortController): Promise<string> {
  if (replyTo(bond)) throw new Error("这位角色正在回复，请稍候。");
  begin(bond, abort).isElsewhere = true;
  try {
    const { signal } = abort;
    // It is told with the letters, to the window that asked.
    const onCut = (cut: Cut) => void (workOf(bond).notice = cutText(cut));
    const answer = await ctx.api.chat({ ...bondRequest(bond, text), signal, onCut });
    if (signal.aborted || bond.archived || !ctx.db.bonds.includes(bond)) throw new Error("对话已结束。");
    const at = stamp();
    await ctx.writes.change(bond, ({ messages }) => ({
      messages: [...messages, ...pair([text, answer], "model", at)],
      updatedAt: at,
    }));
    return answer;
  } finally {
    workOf(bond).reply = undefined;
  }
}

/** Adds a question and its answer to the letters. The draft is done with, and so is what was left of a broken reply. */
export async function appendPair(
  { writes }: Pick<PageContext, "writes">,
  bond: Bond,
  [question, answer]: [question: string, answer: string],
  kind: BondMessage["kind"],
  rest = () => "",
): Promise<void> {
  const texts: [string, string] = [question.trim(), answer.trim()];
  if (texts.includes("")) throw new Error("请填写消息和回复");
  const at = stamp();
  await writes.change(bond, ({ messages }) => ({
    messages: [...messages, ...pair(texts, kind, at)],
    updatedAt: at,
    draft: rest(),
    replyDraft: undefined,
  }));
}

export const pair = (
  [question, answer]: [question: string, answer: string],
  kind: BondMessage["kind"],
  at: string,
): BondMessage[] => [
  { id: uid(), role: "user", text: question, at, ...(kind === "authored" && { kind }) },
  { id: uid(), role: "assistant", text: answer, at, kind },
];

function begin(bond: Bond, abort: AbortController): Reply {
  const reply: Reply = { abort, text: "" };
  Object.assign(workOf(bond), { reply, failure: undefined, notice: undefined });
  return reply;
}
