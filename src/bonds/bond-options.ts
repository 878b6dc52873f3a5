import type { Bond } from "../../contract/library";
import { asDanger } from "../../kit/dialogs";
import { choices, selectField, tick, trimmedEntry } from "../../kit/form-fields";
import { icon } from "../../kit/icons";
import { html } from "../../kit/markup";
import { needPicture } from "../../kit/need-picture";
import type { PageContext } from "../../kit/page-context";
import { withoutEmphasis } from "../../kit/reply-text";
import { sayAloud } from "../../kit/system-voices";
import { dialog, field } from "../../kit/world-ui";
import { encodeBase64 } from "../../story/media-bytes";
import { fileName } from "../../story/plain-text";
import { uid } from "../../story/world-engine";
import { replyTo } from "./bond-replies";
import { changeBond, pageOf, showChange, sourceSave, workOf } from "./bonds-page";
import { closeMicrophone, openMicrophone, recordUtterance } from "./companion-voice";
import { mailOptions } from "./letters";

const LARGEST_AVATAR = 2 * 1024 * 1024;
const avatarTypes = ["image/png", "image/jpeg", "image/webp"];

const speechModes: [mode: NonNullable<Bond["speechMode"]>, label: string][] = [
  ["auto", "使用已配置的配音服务，否则用系统朗读"],
  ["system", "只用系统朗读"],
  ["text", "只显示回复文字"],
];

export function manage(ctx: PageContext, bond: Bond): void {
  const { archived } = bond;
  const redraw = () => pageOf(ctx.db).redraw?.();
  const options: [label: string, run: () => unknown][] = [
    ["昵称、头像和置顶", () => customize(ctx, bond, redraw)],
    ["角色来信", () => mailOptions(ctx, bond, redraw)],
    ["导出聊天文本", () => exportChat(ctx, bond)],
    [archived ? "还原联系人" : "归档联系人", () => changeBond(ctx, bond, () => ({ archived: !archived }))],
    ["删除这段羁绊", () => remove(ctx, bond)],
  ];
  const box = dialog(
    "管理羁绊",
    html`<div class="l-list">${options.map(
      ([label], index) =>
        html`<button type="button" class="l-choice" data-option="${index}"><span>${label}</span>${icon("arrow-right", 16)}</button>`,
    )}</div>`,
  );
  box.addEventListener("click", event => {
    const button = (event.target as Element).closest<HTMLElement>("[data-option]");
    if (!button) return;
    box.close();
    Promise.resolve(options[Number(button.dataset.option)]?.[1]()).catch(error => ctx.toast(error, "error"));
  });
}

function customize(ctx: PageContext, bond: Bond, refresh: () => void): void {
  const { nickname, pinned, speechMode = "auto", synthesisVoice } = bond;
  dialog(
    "联系人资料",
    html`
      <div class="wr-fields">
        ${field("nickname", "联系人昵称", nickname, false, false)}
        <label class="ui-field"><span>新头像（可选，最大 2 MiB）</span><input type="file" name="avatar" accept="${avatarTypes.join()}"></label>
        ${tick("pinned", "置顶联系人", pinned)}
        ${selectField("speechMode", "语音通话中的回复", choices([...speechModes], speechMode))}
        ${field("synthesisVoice", "配音服务音色 ID（可选）", synthesisVoice, false, false)}
      </div>`,
    async form => {
      const avatar = await readAvatar(form.get("avatar"));
      await ctx.writes.change(bond, {
        nickname: trimmedEntry(form, "nickname"),
        pinned: form.has("pinned"),
        speechMode: speechModes.find(([mode]) => mode === form.get("speechMode"))?.[0] ?? "auto",
        synthesisVoice: trimmedEntry(form, "synthesisVoice").slice(0, 160),
        ...(avatar && { avatar }),
      });
      refresh();
    },
    "保存资料",
  );
}

/** The picture as a data address; nothing when none was chosen. */
async function readAvatar(file: unknown): Promise<string> {
  if (!(file instanceof File) || file.size === 0) return "";
  if (file.size > LARGEST_AVATAR || !avatarTypes.includes(file.type))
    throw new Error("请选择 2 MiB 以内的 PNG、JPEG 或 WebP 图片");
  await needPicture(file, "读取头像失败");
  return `data:${file.type};base64,${encodeBase64(new Uint8Array(await file.arrayBuffer()))}`;
}

function chatText({ character: { name }, title, saveName, messages }: Bond): string {
  const lines = messages.map(({ role, text }) => `${role === "user" ? "你" : name}：${text}`);
  return `${name} · ${title}\n${saveName}\n\n${lines.join("\n\n")}`;
}

const exportChat = (ctx: PageContext, bond: Bond): Promise<unknown> =>
  ctx.api.saveText({
    name: `${fileName(bond.character.name)}-聊天记录.txt`,
    text: chatText(bond),
    extensions: ["txt"],
  });

function remove(ctx: PageContext, bond: Bond): void {
  const { db, writes } = ctx;
  const confirm = dialog(
    "删除这段羁绊？",
    html`<p>将删除当前联系人的 ${bond.messages.length} 条聊天记录和 ${bond.memories.length} 条共同记忆。${sourceSave(db, bond) && "你仍可从原存档重新邀请。"}</p>`,
    async () => {
      replyTo(bond)?.abort.abort();
      await writes.turn(async writes => {
        await writes.remove(db.bonds, bond);
        const { appointments } = db.office;
        const others = appointments?.filter(({ bondId }) => bondId !== bond.id);
        if (others?.length !== appointments?.length) await writes.change(db.office, { appointments: others });
      });
      pageOf(db).redraw?.();
    },
    "删除羁绊",
  );
  asDanger(confirm);
}

/** What is being read out, by the button that began it. The browser forgets an utterance that nothing refers to. */
const readings = new WeakMap<HTMLElement, SpeechSynthesisUtterance>();

/** Reads a text out with one of the system's voices, until its button is pressed again or can't be pressed any more. */
export function speech(ctx: Pick<PageContext, "toast">, button: HTMLElement, text: string, voiceURI = ""): void {
  if (!("speechSynthesis" in window)) throw new Error("此设备未提供系统朗读");
  const isStopping = readings.has(button);
  speechSynthesis.cancel();
  if (isStopping) return;
  const label = [...button.childNodes];
  const end = (problem?: string) => {
    clearInterval(watch);
    readings.delete(button);
    button.replaceChildren(...label);
    button.ariaPressed = null;
    if (problem) ctx.toast(`设备朗读不可用：${problem}`, "error");
  };
  readings.set(button, sayAloud(withoutEmphasis(text), end, { voiceURI }));
  const watch = setInterval(() => button.checkVisibility() || speechSynthesis.cancel(), 500);
  button.replaceChildren("停止朗读");
  button.ariaPressed = "true";
}

/** Listens until the speaker pauses, presses the button again or turns to something else. Gives the words, if there are any. */
export async function recognize(ctx: PageContext, bond: Bond): Promise<string> {
  const work = workOf(bond);
  work.dictation?.abort();
  const bytes = !work.dictation && (await listen(ctx, bond));
  return bytes ? ctx.api.transcribeVoice({ id: uid(), bytes }) : "";
}

/** Gives what somebody says to the end, or nothing when they end it before. As long as they can be heard, the button says so. */
async function listen(ctx: PageContext, bond: Bond): Promise<Uint8Array | undefined> {
  const work = workOf(bond);
  const end = (work.dictation = new AbortController());
  showChange(ctx.db, bond);
  const chat = document.querySelector("[data-act=dictate]")?.closest(".bd-tab");
  const watch = setInterval(() => chat?.checkVisibility() || end.abort(), 500);
  let stream: MediaStream | undefined;
  try {
    stream = await openMicrophone(end.signal);
    ctx.toast("可以开始说话");
    return await recordUtterance(stream, end.signal);
  } catch (error) {
    if (!end.signal.aborted) throw error;
    return undefined;
  } finally {
    clearInterval(watch);
    work.dictation = undefined;
    closeMicrophone(stream);
    showChange(ctx.db, bond);
  }
}
