import type { Cut } from "../contract/bridge";
import { type ChatRequest, cutText } from "../contract/chat";
import { cloneTree } from "../contract/clone-tree";
import type { Draft, IdentityValue, Save } from "../contract/library";
import { type Fields, fieldsOf, textOf } from "../contract/loose-values";
import type { PreviewEvent } from "../contract/studio";
import { failureText } from "../kit/failures";
import { generateSiteStory } from "../story/site-story";
import { advance, startSave } from "../story/world-engine";
import { localAction } from "./replica-play-saves";
import { connection } from "./replica-studio-assist";
import { originalConfig } from "./replica-studio-views";
import type { ServiceContext, ServiceRequest } from "./service-request";

type Context = Pick<ServiceContext, "db" | "api" | "startRegexWorker">;
type Send = (event: PreviewEvent) => void;

/** Plays one turn of a draft in a save that nobody keeps. */
export async function preview(ctx: Context, draft: Draft, { body, signal, onEvent }: ServiceRequest): Promise<object> {
  const fields = fieldsOf(body);
  const message = textOf(fields.test_message);
  if (!message.trim()) throw new Error("请输入测试消息。");
  const send: Send = onEvent;
  let length = 0;
  const write = (delta: string) => {
    if (!delta) return;
    length += delta.length;
    send({ event: "text", data: { delta } });
  };
  try {
    const save = trialSave(draft, fields.inputs);
    let notice = "";
    const onCut = (cut: Cut) => void (notice = cutText(cut));
    const text = await playTurn(ctx, save, message, fields, { signal, onCut, onChunk: write });
    if (length === 0) write(text);
    if (notice) send({ event: "error", data: { msg: notice } });
  } catch (error) {
    if (signal.aborted) send({ event: "stopped", data: {} });
    else send({ event: "error", data: { msg: failureText(error, "模型生成失败。") } });
  }
  send({ event: "done", data: { len: length } });
  return {};
}

function trialSave(draft: Draft, given: unknown): Save {
  const book = { ...cloneTree(draft.book), siteConfig: originalConfig(draft.book) };
  const inputs = fieldsOf(given);
  const identityFields = (book.identityFields ?? []).map(
    ({ id, sourceKey = "", label, defaultValue }): IdentityValue => {
      const value = [inputs[sourceKey], inputs[id], defaultValue].map(textOf).find(Boolean) ?? "";
      return { id, label, value };
    },
  );
  const identity = textOf(inputs.identity) || book.playerIdentity || "旅人";
  return startSave(book, "工作台调试", identity, book.opening, identityFields);
}

async function playTurn(
  ctx: Context,
  save: Save,
  message: string,
  { params, model_name, ...choice }: Fields,
  listening: Pick<ChatRequest, "signal" | "onCut" | "onChunk">,
): Promise<string> {
  const hasChoices = save.book.nodes.some(node => node.choices.length > 0);
  const chosen = hasChoices ? localAction(save, message) : undefined;
  if (chosen) return advance(save, chosen).text;
  return generateSiteStory(save, message, fieldsOf(params), {
    chat: ctx.api.chat,
    connectionId: model_name ? connection(ctx, { model_name, ...choice }) : undefined,
    connections: ctx.db.settings.connections,
    startRegexWorker: ctx.startRegexWorker,
    ...listening,
  });
}
