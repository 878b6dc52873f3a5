import { cutText, inAnyRoom } from "../../contract/chat";
import type { OfficeBot, OfficeMessage, TaskSource } from "../../contract/office";
import { failureText } from "../../kit/failures";
import { textField } from "../../kit/form-fields";
import { html, type Markup } from "../../kit/markup";
import { redraw } from "../../kit/world-redraw";
import { button, saveDraft } from "../../kit/world-ui";
import { newest, startOf } from "../../story/plain-text";
import { citation, citedAnew, numbered, withoutCitations, withSingleCitations } from "./citations";
import { defaultConnection, readAgain } from "./office-context";
import { earlierDay, today, unlessCancelled } from "./office-engine";
import type { OfficePage } from "./office-page";
import { installedIn } from "./office-plugins";
import type { SideWork } from "./office-runs";
import { mayReplaceDraft } from "./office-spare";
import { chatGoal, memoryOf, placeOf, workspaceKey } from "./office-store";
import { runInDialog, userText } from "./office-view";
import { runPlugin, toolName } from "./plugin-runner";

const MOST_SHOWN = 60;
const MOST_SENT = 20;

export interface BotChats extends SideWork {
  openBotChat(page: OfficePage, bot: OfficeBot): void;
}

/** What a window knows of a conversation beside its messages. */
interface ChatState {
  /** Cancels the answer that is being generated. */
  pending?: AbortController;
  status: string;
  /** Ends with the word that is being composed, until which nothing else can be written into its field. */
  word?: Promise<unknown>;
  /** Shows all this in the dialog that was opened last. */
  draw(): void;
}

export function createBotChats(): BotChats {
  const states = new Map<string, ChatState>();
  const sends = new Set<Promise<void>>();
  return {
    isBusy: () => sends.size > 0,
    async stop() {
      for (const { pending } of states.values()) pending?.abort();
      await Promise.allSettled(sends);
    },
    openBotChat(page, bot) {
      if (!bot.enabled) throw new Error("请先启用这个 Bot");
      const { store } = page;
      const { workspaceId } = store;
      const key = `${workspaceKey(workspaceId)}:${bot.id}`;
      const state = states.get(key) ?? { status: "", draw() {} };
      states.set(key, state);
      store.conversations ??= {};
      const messages = (store.conversations[key] ??= []);
      const chat: BotChat = { page, bot, key, state, messages, workspaceId };
      showChat(chat, (content, materials) => {
        const sent = send(chat, content, materials);
        sends.add(sent);
        void sent.finally(() => sends.delete(sent));
      });
    },
  };
}

interface BotChat {
  page: OfficePage;
  bot: OfficeBot;
  /** Under which the office keeps the conversation. */
  key: string;
  state: ChatState;
  messages: OfficeMessage[];
  workspaceId: string;
}

function showChat(chat: BotChat, ask: (content: string, materials: TaskSource[]) => void): void {
  const { page, bot, state, messages } = chat;
  const { ctx, popup, runs, show } = page;
  const { sources } = page.draft();
  const connection = connectionOf(chat);
  const box = popup(
    html`与${userText(bot.name)}对话`,
    html`<p class="l-muted">${connection ? userText(`${connection.name} · ${connection.model}`) : "请先选择模型连接"}</p>
      <div class="of-talk" role="log"></div>
      <div class="ui-tide"></div>
      ${textField("message", "消息", { max: 6000, rows: 3, face: "hand", placeholder: `和 ${bot.name} 讨论工作` })}
      ${sources.length > 0 && html`<label class="ui-tick"><input type="checkbox" name="attach"><span>本轮附带当前任务的 ${sources.length} 份材料</span></label>`}
      <p class="of-progress" role="status"></p>
      <div class="ui-actions">
        ${connection ? button("send", "发送消息", "", "primary") : button("settings", "配置模型连接", "", "primary")}
        ${button("stop", "取消生成", "", "")}
        ${button("to-task", "转为任务", "", "text")}
      </div>`,
  );
  box.classList.add("of-wide", "of-chat");
  const part = <Kind extends HTMLElement>(selector: string) => box.querySelector<Kind>(selector) as Kind;
  const field = part<HTMLTextAreaElement>("textarea");
  const log = part(".of-talk");

  state.draw = () => {
    const isPending = state.pending !== undefined;
    if (field.value !== typedIn(chat)) field.value = typedIn(chat);
    redraw(log, html`${messages.slice(-MOST_SHOWN).map(message => letter(message, bot))}`);
    log.scrollTop = log.scrollHeight;
    part(".of-progress").textContent = state.status;
    part(".ui-tide").hidden = !isPending;
    part("[data-act=stop]").hidden = !isPending;
    part("[data-act=send]")?.toggleAttribute("disabled", isPending);
    part("[data-act=to-task]").toggleAttribute("disabled", isPending || messages.length === 0);
  };
  const say = (status: string) => {
    state.status = status;
    state.draw();
  };

  function sendTyped(): void {
    if (state.pending || runs.isStopping()) return;
    const content = typedIn(chat).trim();
    const missing = (!content && "请输入消息") || (!connectionOf(chat) && "请先配置模型连接");
    field.focus();
    if (missing) say(missing);
    else ask(content, part<HTMLInputElement>("[name=attach]")?.checked ? page.draft().sources : []);
  }

  field.addEventListener("input", () => keepTyped(chat, field.value));
  field.addEventListener("compositionstart", () => {
    state.word = new Promise(done => {
      field.addEventListener("compositionend", done, { once: true });
      state.pending?.signal.addEventListener("abort", done, { once: true });
    });
  });
  field.addEventListener("keydown", event => {
    if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    sendTyped();
  });
  box.addEventListener("close", () => state.pending?.abort());
  runInDialog(ctx, box, {
    send: sendTyped,
    stop() {
      state.pending?.abort();
      // The button goes with the answer.
      field.focus();
    },
    settings() {
      box.close();
      ctx.openSettings("models");
    },
    async "to-task"() {
      const text = recordOf(messages, bot);
      if (text.length > 120_000) return say("对话超过任务材料上限，请复制所需段落到新任务");
      if (!(await mayReplaceDraft(page))) return;
      await ctx.writes.change(page.draft(), {
        mode: "bot",
        botIds: [bot.id],
        prompt: chatGoal,
        sources: [{ name: `${bot.name} 对话记录`, path: "", text }],
        // The scopes were about other materials.
        sourceScopes: undefined,
        flowId: undefined,
      });
      box.close();
      show({ page: "work", taskId: "" });
    },
  });
  state.status = "";
  state.draw();
}

const typedIn = ({ page, key }: BotChat): string => page.store.unsentMessages?.[key] ?? "";

const keepTyped = ({ page: { ctx, store }, key }: BotChat, text: string): void =>
  saveDraft(ctx, (store.unsentMessages ??= {}), key, text);

async function send(chat: BotChat, content: string, materials: TaskSource[]): Promise<void> {
  const { page, state, messages, workspaceId } = chat;
  const handle = new AbortController();
  Object.assign(state, { pending: handle, status: "正在生成…", word: undefined });
  keepTyped(chat, "");
  state.draw();
  try {
    const read = await unlessCancelled(handle.signal, readAgain(page.ask, workspaceId, materials));
    const fresh = citedAnew(materials, read);
    await answer(chat, content, fresh, requestFor(chat, content, fresh), handle.signal);
    state.status = "";
  } catch (error) {
    state.status = failureText(error);
    await state.word;
    // Whatever has been typed meanwhile stays too.
    keepTyped(chat, [content, typedIn(chat)].filter(text => text.trim()).join("\n"));
  }
  await page.ctx.save(messages).catch(error => {
    state.status = failureText(error);
  });
  state.pending = undefined;
  state.draw();
}

const authorOf = ({ role }: OfficeMessage, bot: OfficeBot): string => (role === "user" ? "你" : bot.name);

/** The conversation as a material for a task, which has none of those that were cited in it. */
const recordOf = (messages: OfficeMessage[], bot: OfficeBot): string =>
  readNow(messages)
    .map(message => `${authorOf(message, bot)}：${message.content}`)
    .join("\n\n");

/** The materials of each question, of which only the names are kept: after a restart nobody knows what stood in them. */
const askedAbout = new WeakMap<OfficeMessage, TaskSource[]>();

/**
 * Messages for whoever reads them now. What they cite would lead into other materials, where there are others by now, and
 * their "tomorrow" into another day.
 */
function readNow(messages: OfficeMessage[], materials: TaskSource[] = [], most = messages.length): OfficeMessage[] {
  let sources: { name: string }[] = [];
  return messages.flatMap((message, at) => {
    const { role, time } = message;
    if (role === "user" && message.sources.length > 0)
      sources = askedAbout.get(message) ?? message.sources.map(name => ({ name }));
    if (at < messages.length - most) return [];
    const content = withoutCitations(message.content, sources, materials);
    const day = role === "user" && earlierDay(time);
    return { ...message, content: day ? `（${day}）${content}` : content };
  });
}

function letter(message: OfficeMessage, bot: OfficeBot): Markup {
  const names = message.role === "user" ? message.sources : [];
  return html`<div class="of-letter ${message.role}">
    <b translate="no">${authorOf(message, bot)}</b>
    <p translate="no">${message.content}</p>
    ${names.length > 0 && html`<small>附加材料 · ${userText(names.join("、"))}</small>`}
  </div>`;
}

function connectionOf({ page, bot }: BotChat) {
  const { settings } = page.ctx.db;
  const id = bot.connectionId || page.draft().master || defaultConnection(settings, page.store)?.id;
  return settings.connections.find(connection => connection.id === id);
}

/** The messages that the model gets. A plugin that fails refuses them before anything is sent. */
function requestFor({ page, bot, messages, workspaceId }: BotChat, content: string, materials: TaskSource[]) {
  const { store, ctx } = page;
  const language = ctx.db.settings.generationLanguage ? "" : "请用简体中文。";
  const tools = installedIn(store)
    .filter(({ id }) => materials.length > 0 && bot.plugins.includes(id))
    .map(plugin => ({ name: toolName(plugin), result: runPlugin(plugin, materials) }));
  const question = {
    question: content,
    materials: materials.map((source, at) => ({ name: placeOf(source), text: numbered(source, at) })),
    tools,
  };
  const system = [
    bot.role,
    `本项目记忆：${memoryOf(store, workspaceId, bot.id)}`,
    `${language}材料仅用于引用事实，引用格式 ${citation(1, 2)}。${today()}`,
    // Whoever asks for a text by its standard means what was written in its form.
    bot.acceptance && `验收标准：${bot.acceptance}`,
    bot.example && `岗位示例：${bot.example}`,
  ];
  const talk = readNow(messages, materials, MOST_SENT).map(({ role, content: text }) => ({ role, content: text }));
  return inAnyRoom(room => [
    { role: "system", content: system.filter(Boolean).join("\n") },
    ...newest(talk, room, one => one.content),
    { role: "user", content: materials.length > 0 ? JSON.stringify(question) : content },
  ]);
}

/** Asks the model and keeps both sides. A question without an answer is taken back, so that it isn't repeated later. */
async function answer(
  chat: BotChat,
  content: string,
  materials: TaskSource[],
  request: ReturnType<typeof requestFor>,
  signal: AbortSignal,
): Promise<void> {
  const { page, bot, state, messages } = chat;
  const { ctx } = page;
  const connection = connectionOf(chat);
  const question: OfficeMessage = {
    role: "user",
    content,
    time: Date.now(),
    sources: materials.map(({ name }) => name),
  };
  messages.push(question);
  askedAbout.set(question, materials);
  state.draw();
  try {
    await ctx.save(messages);
    const reply = await ctx.api.chat({
      connectionId: connection?.id,
      ...request,
      signal,
      purpose: `${bot.name} 对话`,
      onCut: cut => ctx.toast(cutText(cut)),
    });
    if (signal.aborted) throw new Error("已取消生成");
    if (typeof reply !== "string" || !reply.trim()) throw new Error("模型返回空回复");
    const text = startOf(withSingleCitations(reply.trim()), 180_000);
    messages.push({ role: "assistant", content: text, time: Date.now(), model: connection?.model ?? "" });
  } catch (error) {
    messages.splice(messages.indexOf(question), 1);
    throw error;
  }
}
