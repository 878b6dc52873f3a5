import type { ModelMessage, ModelParams } from "../contract/bridge";
import { type Chat, type ChatRequest, inAnyRoom, instructed, ONLY_THOUGHTS } from "../contract/chat";
import type { Book, ModelConnection, Save, Turn } from "../contract/library";
import { paramNames, withinRange } from "../contract/model-params";
import type { WorkConfig } from "../contract/site-config";
import { narratorMessages, recentTurns, type StoryPreferences, type TellingOptions } from "./narrator";
import { templateFiller } from "./placeholders";
import { endOf, isRefusal, startOf } from "./plain-text";
import { actionMeant, eventsIn } from "./reply-parts";
import { rewriteQuickly, rulesFor } from "./site-regex";
import { type RegexWorker, rewriteSiteText } from "./site-rewrite";
import { playedConfig, siteConfig } from "./site-settings";
import { latestTurn } from "./world-scene";

export { siteLore } from "./narrator";
export { playedConfig, siteConfig } from "./site-settings";

interface SiteMessageOptions extends TellingOptions {
  /** The player's text, ready to be sent. */
  query?: string;
}

/** The prompt of a site-configured book; null for every other book. */
export function siteMessages(
  save: Save,
  action: string,
  preferences: StoryPreferences = {},
  options: SiteMessageOptions = {},
): ModelMessage[] | null {
  const config = playedConfig(save.book);
  if (!config) return null;
  const query = options.query ?? rewriteQuickly(siteAction(config, action), rulesFor(config, "user")).text;
  return narratorMessages(config, save, query, preferences, options);
}

/** What a continuation needs of the page that asks for it. */
export interface StoryRequest
  extends Pick<ChatRequest, "connectionId" | "signal" | "onChunk" | "onCut">,
    Pick<TellingOptions, "onLore" | "directive"> {
  chat: Chat;
  /** Steps and books name connections by id or model. */
  connections?: Pick<ModelConnection, "id" | "model">[];
  /** Gives a thread for the author's replacement rules. Pages have one by themselves. */
  startRegexWorker?: () => RegexWorker;
}

/** The action to play: banned words are refused, and a quick command becomes what it stands for. */
export function siteAction(config: WorkConfig, text: string): string {
  const action = text.trim();
  if (config.banned_words?.some(word => word && action.includes(word)))
    throw new Error("该行动包含本作品的屏蔽词，请调整后再试。");
  const called = config.quick_commands?.find(({ command }) => {
    const name = command?.trim();
    return name && (action === name || action === `/${name}`);
  });
  return called?.content?.trim() ? called.content : action;
}

/** The sampling parameters to send: the reader's, else the author's. */
export function siteParams(config: WorkConfig, preferences: StoryPreferences = {}): ModelParams {
  const params: ModelParams = {};
  for (const name of paramNames) {
    const value = preferences[name] ?? config.completion_params?.[name];
    if (typeof value !== "number" || !Number.isFinite(value)) continue;
    params[name] = withinRange(name, name === "max_tokens" ? Math.round(value) : value);
  }
  return params;
}

/** A turn's text as it can be shown at once; `siteDisplayAsync` applies the slow rules too. */
export const siteDisplay = (book: Book, text: string): string =>
  rewriteQuickly(text, rulesFor(siteConfig(book), "display")).text;

export const siteDisplayAsync = (book: Book, text: string): Promise<string> =>
  rewriteSiteText(siteConfig(book), text, "display");

const connectionNamed = ({ connections }: StoryRequest, name?: string): string | undefined =>
  name ? connections?.find(one => one.id === name || one.model === name)?.id : undefined;

/** Who tells the story: the reader's choice, else the author's, as long as they are there. Else the settings decide. */
export const tellingConnection = ({ model_name }: WorkConfig, request: StoryRequest): string | undefined =>
  connectionNamed(request, request.connectionId) ?? connectionNamed(request, model_name);

/** Lets the model write the next turn of a site-configured book. The save stays as it is. */
export async function generateSiteStory(
  save: Save,
  action: string,
  preferences: StoryPreferences,
  request: StoryRequest,
): Promise<string> {
  const { signal, startRegexWorker } = request;
  const config = siteConfig(save.book) ?? {};
  // An author's entries and steps know nothing of a number.
  const rawAction = actionMeant(siteAction(config, action), latestTurn(save).text);
  const mainConnection = tellingConnection(config, request);
  const ask: Chat = async call => {
    signal?.throwIfAborted();
    const answer = await request.chat({ connectionId: mainConnection, ...call, purpose: "worlds", signal });
    signal?.throwIfAborted();
    return answer;
  };

  const query = await rewriteSiteText(config, rawAction, "user", signal, startRegexWorker);
  // The author's steps plan with the same entry that the narrator is told.
  const chance = Math.random();
  const tell = (options: TellingOptions) =>
    inAnyRoom(room => narratorMessages(config, save, query, preferences, { random: () => chance, room, ...options }));
  const workflow = await runWorkflow(config, rawAction, ask, name => connectionNamed(request, name), tell);
  const earlier = save.turns.slice(0, -recentTurns(config, save, preferences).length);
  const summary = config.ai_summary_enabled ? await summarise(earlier, ask, signal) : {};
  const params = siteParams(config, preferences);
  const { directive, onLore, onChunk, onCut } = request;
  const story = tell({ ...workflow, ...summary, directive, onLore });

  const answer = await ask({ ...story, params, maxTokens: params.max_tokens, onChunk, onCut });
  return rewriteSiteText(config, answer.trim(), "ai", signal, startRegexWorker);
}

/** As many calls as a task of the office may make. */
const MOST_STEPS = 40;

/**
 * Runs the author's steps one after another, each told as much of the story as its narrator. The last one isn't run: it
 * becomes the prompt of the story itself.
 */
async function runWorkflow(
  config: WorkConfig,
  action: string,
  ask: Chat,
  connectionNamed: (name?: string) => string | undefined,
  tell: (options: TellingOptions) => ReturnType<typeof inAnyRoom>,
): Promise<Pick<TellingOptions, "override" | "extra">> {
  const steps = config.workflow?.filter(step => step.enabled !== false) ?? [];
  const lastStep = steps.at(-1);
  if (config.source_mode !== "advanced" || !lastStep || steps.length < 2) return {};
  const inputs = new Map([
    ["input", action],
    ["prev", action],
  ]);
  if (steps.length > MOST_STEPS) throw new Error(`本作品的工作流超过 ${MOST_STEPS} 步，没有运行。`);
  // One template filler for all steps: each may name the long answer of the one before a thousand times.
  const fill = templateFiller(inputs);
  let extra = "";
  for (const [index, step] of steps.slice(0, -1).entries()) {
    const prompt = fill(step.prompt);
    if (!prompt.trim()) continue;
    const connectionId = connectionNamed(step.model);
    const output = await ask({
      ...(connectionId && { connectionId }),
      ...tell({ override: prompt }),
    }).catch(nothingToAdd);
    if (output) inputs.set("prev", output);
    extra += `\n【步骤「${step.name || `步骤${index + 1}`}」输出】\n${inputs.get("prev")}`;
  }
  return { override: fill(lastStep.prompt), extra };
}

/** A step may find nothing to say. The story goes on with what the one before it has written. */
function nothingToAdd(error: unknown): string {
  if (error instanceof Error && error.message.endsWith(ONLY_THOUGHTS)) return "";
  throw error;
}

/** A summary is made of so much of what came before. */
const MOST_SUMMED = { turns: 50, length: 12_000 };

/** A single panel of figures is longer than most scenes. */
const recordOf = ({ action, text }: Turn): string => [action, eventsIn(text)].filter(Boolean).join("\n");

/** Other languages write words in place of the signs that were asked for, and the end of a summary is what happened last. */
const longestSummary = (summary: string): number =>
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Hangul}]/u.test(summary) ? 600 : 3000;

/** A summary is a help, not a condition: without one the story goes on. */
async function summarise(
  turns: Turn[],
  ask: Chat,
  signal: AbortSignal | undefined,
): Promise<Pick<TellingOptions, "summary">> {
  const record = turns.slice(-MOST_SUMMED.turns).map(recordOf).join("\n");
  // Whoever is asked about nothing answers something all the same, and the story would go on from that.
  if (!record.trim()) return {};
  const tell = (room: number): ModelMessage[] =>
    instructed(
      "只根据记录概括较早的故事，保留身份、人物状态和未完成的目标，限 500 字。",
      endOf(record, Math.min(room, MOST_SUMMED.length)),
    );
  try {
    const summary = await ask(inAnyRoom(tell));
    if (isRefusal(summary)) return {};
    return { summary: startOf(summary, longestSummary(summary)) };
  } catch {
    signal?.throwIfAborted();
    return {};
  }
}
