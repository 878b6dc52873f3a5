import { MODEL_LOADING, ROOM_FOR_THOUGHTS } from "../../contract/chat";
import type { Bond, LetterSchedule } from "../../contract/library";
import { failureText } from "../../kit/failures";
import { numberField, tick } from "../../kit/form-fields";
import { html } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { dialog } from "../../kit/world-ui";
import { cardName } from "../../story/people";
import { wholeSentences } from "../../story/plain-text";
import { bondRequest, stamp, uid } from "../../story/world-engine";
import { type Post, pageOf, showChange } from "./bonds-page";

const DAY_MS = 86_400_000;
const CHECK_MS = 60_000;
const request = (length: number) => `请根据我们的共同经历，写一封简短的角色来信。不超过 ${length} 字，不重复以前的信。`;

const usual: LetterSchedule = { enabled: false, days: 7, quietStart: 22, quietEnd: 8, limit: 4, tokens: 256 };

type NumberField = "days" | "quietStart" | "quietEnd" | "limit" | "tokens";
const numbers: [field: NumberField, label: string, least: number, most: number][] = [
  ["days", "来信间隔（天）", 1, 365],
  ["quietStart", "静默开始（本地小时）", 0, 23],
  ["quietEnd", "静默结束（本地小时）", 0, 23],
  ["limit", "每月最多请求次数", 1, 31],
  ["tokens", "每封最多输出 Token", 64, 1024],
];

export function mailOptions(ctx: PageContext, bond: Bond, refresh: () => void): HTMLDialogElement {
  const stored = { ...usual, ...bond.mail };
  const input = ([name, label, least, most]: (typeof numbers)[number]) =>
    numberField(name, label, stored[name], least, most);
  return dialog(
    "角色来信",
    html`
      <p class="l-muted">软件运行且连接模型时，角色可按设定给你写信。每封来信使用一次模型请求。</p>
      ${tick("enabled", "接收这位角色的来信", stored.enabled)}
      <div class="bd-numbers">${numbers.map(input)}</div>`,
    async form => {
      const chosen = Object.fromEntries(numbers.map(([name]) => [name, Number(form.get(name))]));
      await ctx.writes.change(bond, ({ mail }) => ({ mail: newSchedule(mail, chosen, form.has("enabled")) }));
      refresh();
    },
    "保存来信设置",
  );
}

/** The dates are those of this moment: a letter may have come while the dialog was open. */
export function newSchedule(
  before: LetterSchedule | undefined,
  chosen: Partial<LetterSchedule>,
  enabled: boolean,
  now = Date.now(),
): LetterSchedule {
  const schedule = { ...usual, ...before, ...chosen, enabled };
  const beginsAnew = enabled && (!before?.enabled || before.days !== schedule.days);
  return beginsAnew ? { ...schedule, next: now + schedule.days * DAY_MS } : schedule;
}

const monthOf = (date: Date): string => `${date.getFullYear()}-${date.getMonth() + 1}`;

/** Whether a letter may come now. */
export function due(mail: LetterSchedule | undefined, date = new Date()): boolean {
  const { enabled, days, next = 0, quietStart, quietEnd, period, used = 0, limit } = { ...usual, ...mail };
  const wait = next - date.getTime();
  // Only a clock that went ahead has set a time beyond the interval. One that was minutes ahead makes no letter due.
  if (!enabled || (wait > 0 && wait <= (days + 1) * DAY_MS)) return false;
  const hour = date.getHours();
  const isQuiet =
    quietStart < quietEnd
      ? quietStart <= hour && hour < quietEnd
      : quietStart > quietEnd && (hour >= quietStart || hour < quietEnd);
  return !isQuiet && (period !== monthOf(date) || used < limit);
}

/** Sees to the letters from now on. The page that was drawn last hears of them. */
export function watchLetters(ctx: PageContext): void {
  const page = pageOf(ctx.db);
  if (page.post) {
    page.post.ctx = ctx;
    return;
  }
  page.post = { ctx, isWriting: false };
  const check = () => void checkLetters(ctx.db);
  setInterval(check, CHECK_MS);
  check();
}

/** Has at most one letter written. What it costs is counted before it is asked for. */
export async function checkLetters(db: PageContext["db"], date = new Date()): Promise<void> {
  const { post } = pageOf(db);
  if (!post || post.isWriting || db.settings.connections.length === 0) return;
  const bond = db.bonds.find(one => !one.archived && due(one.mail, date));
  if (!bond) return;
  post.isWriting = true;
  try {
    await writeLetter(post, bond, date);
  } catch (error) {
    post.ctx.toast(`角色来信未完成：${failureText(error)}`, "error");
  } finally {
    post.isWriting = false;
  }
}

async function writeLetter(post: Post, bond: Bond, date: Date): Promise<void> {
  const { api, db, writes } = post.ctx;
  const period = monthOf(date);
  const nextIn = (days: number) => date.getTime() + days * DAY_MS;
  let schedule = usual;
  let counted = usual;
  await writes.change(bond, () => {
    schedule = { ...usual, ...bond.mail };
    const used = (schedule.period === period ? (schedule.used ?? 0) : 0) + 1;
    // Until it has come: whatever ends its writing, the letter is due again a day later.
    counted = { ...schedule, period, used, next: nextIn(1) };
    return { mail: counted };
  });
  // It was switched off while that waited.
  if (!counted.enabled) return;
  let isCut = false;
  const onCut = () => {
    isCut = true;
  };
  const maxTokens = schedule.tokens + ROOM_FOR_THOUGHTS;
  let answer: string;
  try {
    answer = await api.chat({ ...bondRequest(bond, request(schedule.tokens)), maxTokens, onCut });
  } catch (error) {
    if (failureText(error) !== MODEL_LOADING) throw error;
    // Nothing was written or paid for: the next check asks again, unless the schedule is another one now.
    if (bond.mail === counted) await writes.change(bond, { mail: schedule });
    return;
  }
  const text = isCut ? wholeSentences(answer) : answer.trim();
  if (!text || !bond.mail?.enabled || !db.bonds.includes(bond)) return;
  const at = stamp();
  await writes.change(
    bond,
    ({ mail, messages }): Partial<Bond> => ({
      mail: mail && { ...mail, next: nextIn(mail.days) },
      messages: [...messages, { id: uid(), role: "assistant", text, at, kind: "letter" }],
      updatedAt: at,
    }),
  );
  post.ctx.toast(`${cardName(bond)}寄来了一封信`);
  showChange(db, bond);
}
