import "../assets/interface.css";
import "./worlds/action-panels.css";
import "./companion-panel.css";
import type { CompanionBridge, CompanionProfile } from "../contract/bridge";
import { mediumType } from "../contract/guest";
import type { Appearance } from "../contract/library";
import { applyAppearance, followAppearance } from "../kit/appearance";
import { failureText, showStatus } from "../kit/failures";
import { stepByField, writeInto } from "../kit/field-steps";
import { element, fill, html } from "../kit/markup";
import { tellOfCutPaste } from "../kit/pasted-text";
import { pressOnce } from "../kit/press-once";
import { letterProse, showTexts, withoutEmphasis } from "../kit/reply-text";
import { sayAloud } from "../kit/system-voices";
import { redraw } from "../kit/world-redraw";
import { avatar, dropBrokenPictures, mediaUrl } from "../kit/world-ui";
import type { AudioProfile } from "./bonds/companion-host";
import { closeMicrophone, openMicrophone, recordUtterance } from "./bonds/companion-voice";

declare global {
  var companion: CompanionBridge;
}

/** What the main window tells of somebody, beside their id and name. */
type Profile = CompanionProfile &
  Partial<AudioProfile & Appearance> & {
    world?: string;
    saveName?: string;
    avatar?: string;
    history?: Letter[];
    /** How the last answer came to its end too early. */
    notice?: string;
    appointments?: Post[];
    lastTask?: Task;
    /** Tasks can be handed over. */
    hasOffice?: boolean;
    startVoice?: boolean;
  };

interface Letter {
  id: string;
  role: string;
  text: string;
}

interface Task {
  id: string;
  title: string;
  goal: string;
}

interface Post {
  id: string;
  label: string;
}

const LONGEST_SPEECH_MS = 180_000;

const page = element(html`
  <main class="cp-panel">
    <header>
      <span data-part="seal"></span>
      <div><h1 translate="no">澜庭助手</h1><p translate="no"></p></div>
      <button type="button" class="wr-btn text" data-part="settings" aria-label="模型设置" title="模型设置">设置</button>
    </header>
    <div class="cp-log" role="log" aria-label="和助手的对话" tabindex="0"><div></div></div>
    <p class="cp-status" role="status"></p>
    <label class="cp-post">工作岗位<select data-part="post" aria-label="工作岗位" translate="no"></select></label>
    <div class="wr-draft">
      <textarea rows="2" maxlength="6000" aria-label="给助手的消息" translate="no"></textarea>
      <footer>
        <select data-part="purpose" aria-label="消息用途"></select>
        <button type="button" class="wr-btn text" data-part="voice" title="讲话后自动转录，聊天模式会发送给角色"></button>
        <button type="button" class="wr-btn primary small" data-part="send"></button>
      </footer>
    </div>
  </main>`);

const find = <Kind extends HTMLElement>(selector: string) => page.querySelector(selector) as Kind;
const part = <Kind extends HTMLElement>(name: string) => find<Kind>(`[data-part=${name}]`);
const [log, status, input] = [find(".cp-log > div"), find(".cp-status"), find<HTMLTextAreaElement>("textarea")];
const [post, purpose] = [part<HTMLSelectElement>("post"), part<HTMLSelectElement>("purpose")];
const [settings, voice, send] = ["settings", "voice", "send"].map(name => part<HTMLButtonElement>(name)) as [
  HTMLButtonElement,
  HTMLButtonElement,
  HTMLButtonElement,
];

let profile: Profile | undefined;
/** A typed message is being answered. */
let isBusy = false;
/** The voice call that is going on. */
let call: AbortController | undefined;
/** One was asked for on the page of companions during an answer, and begins after it. */
let isCallWanted = false;

const isTask = (): boolean => purpose.value === "task";
const say = (text: string, isFailure?: boolean): void => showStatus(status, text, isFailure);

function showControls(): void {
  const isTaken = isBusy || !!call;
  const hasNoPost = isTask() && post.options.length > 1 && !post.value;
  find(".cp-post").hidden = !isTask() || post.options.length === 0;
  post.disabled = purpose.disabled = settings.disabled = isTaken;
  send.disabled = isTaken || hasNoPost;
  send.textContent = isTask() ? "派发任务" : "发送";
  voice.disabled = isBusy && !call;
  voice.textContent = call ? "结束语音" : "语音";
  input.readOnly = isTaken;
  input.placeholder = isTask() ? "交给澜庭办公的任务…" : "想和我聊些什么？";
}

/** What was typed for somebody waits for them, also when the panel turns to another person or closes. */
const draftKey = ({ id }: Profile): string => `ltxy-letter:${id}`;
/** While what was typed is a task, it holds the id of the one before. */
const taskKey = ({ id }: Profile): string => `ltxy-task:${id}`;
/** The letters that were there when it was typed: only another one can be what has become of it. */
const lettersKey = ({ id }: Profile): string => `ltxy-letters:${id}`;

function keepDraft(): void {
  if (!profile) return;
  const keep = (key: string, text: string) => (text ? localStorage.setItem(key, text) : localStorage.removeItem(key));
  keep(draftKey(profile), input.value);
  keep(taskKey(profile), input.value && isTask() ? (profile.lastTask?.id ?? "none") : "");
  keep(lettersKey(profile), input.value && (profile.history ?? []).map(({ id }) => id).join());
}

function setDraft(text = ""): void {
  input.value = text;
  keepDraft();
}

/** The panel's first person, or what has changed of them. What is being written and chosen stays. */
function display(next: Profile): void {
  if (!profile) {
    input.value = localStorage.getItem(draftKey(next)) ?? "";
    input.focus();
  }
  const taskBefore = localStorage.getItem(taskKey(next));
  const wasTask = !profile && taskBefore;
  const written = input.value.trim();
  const known = localStorage.getItem(lettersKey(next))?.split(",") ?? [];
  const isWritten = ({ id, role, text }: Letter) =>
    role === "user" && !known.includes(id) && `\n${written}`.endsWith(`\n${text}`);
  const sent = next.history?.find(isWritten);
  profile = next;
  // It was being answered when the panel closed. What was said stands behind the draft.
  if (sent) setDraft(written.slice(0, -sent.text.length).trimEnd());
  applyAppearance(next);
  const { name, world, saveName, history = [], appointments = [], lastTask, hasOffice, startVoice } = next;
  redraw(part("seal"), avatar({ name, avatar: sealPicture(next.avatar) }));
  find("h1").textContent = name;
  find("header p").textContent = [world, saveName].filter(Boolean).join(" · ");
  document.title = `${name} · 澜庭助手`;
  offer(purpose, [{ id: "chat", label: "陪伴聊天" }, ...(hasOffice ? [{ id: "task", label: "派发任务" }] : [])]);
  if (wasTask && hasOffice) purpose.value = "task";
  // Where one of several has gone, the last one doesn't get what was written for that.
  const isChoice = appointments.length > 1 || (appointments.length > 0 && post.options.length > 1);
  offer(post, [...(isChoice ? [{ id: "", label: "选择本次岗位" }] : []), ...appointments]);
  showLetters(history);
  // It was being handed over when the panel closed.
  const isHandedOver = taskBefore && lastTask?.id !== taskBefore && lastTask?.goal === input.value.trim();
  if (isHandedOver && !isBusy) {
    addTask(lastTask);
    setDraft();
  }
  showControls();
  if (startVoice) void startCall(converse);
}

/** A moving picture would distract, so it gives way to the name. */
const sealPicture = (address = ""): string =>
  /^image\/gif$/i.test(mediumType(address) ?? "") ? "" : mediaUrl(address);

/** What was chosen stays chosen as long as it is there. A list that hasn't changed may be open. */
function offer(list: HTMLSelectElement, options: Post[]): void {
  const isSame = ({ id, label }: Post, at: number) =>
    list.options[at]?.value === id && list.options[at]?.text === label;
  if (list.options.length === options.length && options.every(isSame)) return;
  const chosen = list.value;
  fill(list, html`${options.map(({ id, label }) => html`<option value="${id}">${label}</option>`)}`);
  if (options.some(({ id }) => id === chosen)) list.value = chosen;
}

/** Letters also come and go on the page of companions. A task that was handed over keeps its place among them. */
function showLetters(letters: Letter[]): void {
  const rows = [...log.querySelectorAll<HTMLElement>("[data-letter]")];
  const ids = letters.map(({ id }) => id);
  const isKept = ({ dataset }: HTMLElement) => ids.includes(dataset.letter ?? "");
  // Of the older ones nothing is told any more.
  const first = letters.length > 0 ? rows.find(isKept) : rows[0];
  for (const row of first ? rows.slice(rows.indexOf(first)) : []) if (!isKept(row)) row.remove();
  for (const { id, role, text } of letters) {
    if (rows.some(row => row.dataset.letter === id)) continue;
    const row = element(
      role === "user"
        ? html`<p class="cp-own" data-letter="${id}" translate="no">${text}</p>`
        : html`<div class="wr-prose" data-letter="${id}" translate="no">${letterProse(text)}</div>`,
    );
    log.append(row);
    // What was refused before it came, such as a letter during another answer, may be sent now.
    if (!isBusy && !call) say("");
    if (role !== "user") showTexts(row);
  }
}

const showNewest = (): void => void (find(".cp-log").scrollTop = 0);

async function submit(): Promise<void> {
  const text = input.value.trim();
  if (send.disabled || !text) return;
  const isForOffice = isTask();
  isBusy = true;
  showControls();
  say(isForOffice ? "正在派发…" : "正在回复…");
  try {
    if (isForOffice) {
      const goal = post.value ? { goal: text, jobId: post.value } : text;
      const task = (await companion.request(post.value ? "taskForJob" : "task", goal)) as Omit<Task, "goal">;
      addTask({ ...task, goal: text });
    } else await companion.request("chat", text); // both letters have come by now
    showNewest();
    setDraft();
    say((!isForOffice && profile?.notice) || "");
  } catch (error) {
    isCallWanted = false;
    say(failureText(error), true);
  }
  isBusy = false;
  showControls();
  input.focus();
  if (isCallWanted) void startCall(converse);
}

function addTask({ id, title, goal }: Task): void {
  const row = element(
    html`<p class="cp-sent"><span>已派发到澜庭办公：</span><span translate="no">${title}</span> <button type="button" class="wr-btn text">查看任务</button></p>`,
  );
  row.querySelector("button")?.addEventListener("click", () => void ask("taskView", id));
  log.append(element(html`<p class="cp-own" translate="no">${goal}</p>`), row);
}

/** For what has no answer but its failure. */
async function ask(operation: string, value: string): Promise<void> {
  try {
    await companion.request(operation, value);
  } catch (error) {
    say(failureText(error), true);
  }
}

async function startCall(work: (stream: MediaStream, signal: AbortSignal) => Promise<void>): Promise<void> {
  isCallWanted = isBusy;
  if (isBusy || call || !profile) return;
  call = new AbortController();
  const { signal } = call;
  showControls();
  let stream: MediaStream | undefined;
  try {
    Object.assign(profile, await companion.request("voiceOptions", ""));
    signal.throwIfAborted();
    if (!profile.canTranscribe) throw new Error("请在「设置」中绑定角色通话转录服务，再开启语音。");
    // It stays open for the whole call: without it the browser lets no sound begin by itself.
    stream = await openMicrophone(signal);
    await work(stream, signal);
  } catch (error) {
    const isEnded = call.signal.aborted;
    say(isEnded ? "语音已结束。" : failureText(error), !isEnded);
  }
  closeMicrophone(stream);
  call = undefined;
  showControls();
}

/** Listens, has the words written down, answers and speaks, until somebody ends it. */
async function converse(stream: MediaStream, signal: AbortSignal): Promise<void> {
  for (;;) {
    const bytes = await hear(stream, signal);
    signal.throwIfAborted();
    const text = String(await companion.request("transcribe", bytes));
    signal.throwIfAborted();
    say("正在回复…");
    const draft = input.value;
    keepWords(text);
    const answer = String(await companion.request("chat", text));
    setDraft(draft);
    signal.throwIfAborted();
    showNewest();
    say("正在朗读…");
    await speak(withoutEmphasis(answer), signal);
  }
}

/** Writes a task down. Whoever ends it by the button has said it, and may end the transcription as well. */
async function dictate(stream: MediaStream, signal: AbortSignal): Promise<void> {
  const bytes = await hear(stream, signal);
  call = new AbortController();
  keepWords(String(await companion.request("transcribe", bytes)));
  say("请核对转录内容，点击「派发任务」。");
}

/** Gives what is said until the next pause. Only so long is the microphone on. */
async function hear(stream: MediaStream, signal: AbortSignal): Promise<Uint8Array> {
  const listen = (isOn: boolean) => {
    for (const track of stream.getTracks()) track.enabled = isOn;
  };
  signal.throwIfAborted();
  listen(true);
  say("正在听，停顿后转录…");
  const bytes = await recordUtterance(stream, signal);
  listen(false);
  say("正在转录…");
  return bytes;
}

/** What was said waits for its answer in the draft, also when the panel closes. Without one it can be sent by hand. */
function keepWords(text: string): void {
  writeInto(input, [input.value, text].filter(Boolean).join("\n"));
}

function endCall(): void {
  call?.abort();
  speechSynthesis?.cancel();
  companion.stop().catch(console.error);
}

async function speak(text: string, signal: AbortSignal): Promise<void> {
  // Somebody may have muted the application meanwhile.
  if (profile) Object.assign(profile, await companion.request("voiceOptions", ""));
  if (!profile || profile.muted || signal.aborted) return;
  const sound = profile.modelVoice ? String(await companion.request("speak", text)) : "";
  if (signal.aborted) return;
  if (!sound && !("speechSynthesis" in window)) throw new Error("请在模型设置中连接配音服务。");
  const player = sound ? new Audio(sound) : undefined;
  const stop = () => {
    player?.pause();
    speechSynthesis?.cancel();
  };
  let timer: number | undefined;
  try {
    await new Promise<void>((done, failed) => {
      signal.addEventListener("abort", () => done(), { once: true });
      timer = window.setTimeout(() => failed(new Error("朗读超时，已结束语音。")), LONGEST_SPEECH_MS);
      if (player) {
        player.addEventListener("ended", () => done());
        player.addEventListener("error", () => failed(new Error("配音播放失败。")));
        player.play().catch(failed);
      } else {
        const unavailable = new Error("系统朗读不可用，可在模型设置中连接配音服务。");
        sayAloud(text, problem => (problem ? failed(unavailable) : done()), profile);
      }
    });
  } finally {
    clearTimeout(timer);
    stop();
  }
}

send.addEventListener("click", () => void submit());
voice.addEventListener("click", () => (call ? endCall() : void startCall(isTask() ? dictate : converse)));
settings.addEventListener("click", () => void ask("settings", ""));
purpose.addEventListener("change", () => {
  // It was said of the other purpose.
  say("");
  keepDraft();
  showControls();
});
post.addEventListener("change", showControls);
input.addEventListener("input", keepDraft);
input.addEventListener("keydown", event => {
  if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey)) return;
  event.preventDefault();
  void submit();
});
// What was said is still answered, and stands among the letters.
addEventListener("pagehide", () => call?.abort());

dropBrokenPictures(document);
pressOnce();
stepByField();
tellOfCutPaste(sentence => say(sentence, true));
document.body.append(page);
showControls();
followAppearance();
companion.onProfile(next => display(next));
companion.profile().then(display, error => say(failureText(error), true));
