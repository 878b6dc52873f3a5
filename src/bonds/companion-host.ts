import type { CompanionJob, CompanionProfile } from "../../contract/bridge";
import { appearanceOf, type Bond } from "../../contract/library";
import type { Told } from "../../contract/library-changes";
import { fieldsOf, textOf } from "../../contract/loose-values";
import { usableMediaModel } from "../../contract/model-address";
import { failureText } from "../../kit/failures";
import type { PageContext } from "../../kit/page-context";
import { cardName } from "../../story/people";
import { startOf } from "../../story/plain-text";
import { companionChat } from "./bond-replies";
import { workOf } from "./bonds-page";

const NOBODY = "请先从存档邀请角色，或恢复已归档的羁绊。";
const HISTORY = 12;
const LONGEST_MESSAGE = 6000;

/** How somebody is heard in a voice call. */
export interface AudioProfile {
  canTranscribe: boolean;
  muted: boolean;
  modelVoice: boolean;
  voiceURI: string;
}

/**
 * Answers the assistant's small window, which has no library and no model of its own. Gives what tells it after
 * each save of what has changed elsewhere.
 */
export function connectCompanion(ctx: PageContext, refreshBonds: () => void): (told: Told[]) => void {
  const running = new Map<string, AbortController>();
  /** Whom it shows, and what it knows of them. */
  let shown: { bondId: string; known: string } | undefined;
  ctx.openCompanion = (bondId, voice) => {
    const bond = findBond(ctx, bondId);
    const profile = profileOf(ctx, bond);
    shown = { bondId, known: JSON.stringify(profile) };
    return openCompanion(ctx, bond, { ...profile, startVoice: !!voice });
  };
  ctx.api.onCompanion(job => void answer(job));
  ctx.api.onCompanionAbort(id => running.get(id)?.abort());
  return told => {
    const bond = ctx.db.bonds.find(({ id }) => id === shown?.bondId);
    if (!shown || !bond || !told.some(({ kind, id }) => id === bond.id || kind === "office")) return;
    const profile = profileOf(ctx, bond);
    const known = JSON.stringify(profile);
    if (known === shown.known) return;
    shown.known = known;
    ctx.api.tellCompanion(profile).catch(console.error);
  };

  async function answer(job: CompanionJob): Promise<void> {
    const abort = new AbortController();
    running.set(job.id, abort);
    let reply: { value: unknown; error?: string };
    try {
      reply = { value: await perform(ctx, job, abort, refreshBonds) };
    } catch (error) {
      reply = { value: null, error: failureText(error) };
    }
    running.delete(job.id);
    // The window may have closed meanwhile.
    ctx.api.answerCompanion({ id: job.id, ...reply }).catch(console.error);
  }
}

async function openCompanion(ctx: PageContext, bond: Bond, profile: CompanionProfile): Promise<void> {
  await ctx.api.openCompanion(profile);
  if (ctx.db.settings.companionBondId !== bond.id) await ctx.writes.setSetting("companionBondId", bond.id);
}

function findBond({ db }: Pick<PageContext, "db">, bondId: string): Bond {
  const bond = db.bonds.find(({ id }) => id === bondId);
  if (!bond || bond.archived) throw new Error(NOBODY);
  return bond;
}

function profileOf(ctx: Pick<PageContext, "db" | "companionOffice">, bond: Bond): CompanionProfile {
  const { id, character, title, saveName, avatar, messages } = bond;
  return {
    id,
    name: cardName(bond),
    world: title,
    saveName,
    avatar: avatar || character.avatar || "",
    history: messages.slice(-HISTORY).map(({ id, role, text }) => ({ id, role, text: startOf(text, LONGEST_MESSAGE) })),
    notice: workOf(bond).notice,
    appointments: ctx.companionOffice?.positions(id) ?? [],
    lastTask: ctx.companionOffice?.lastTask(id),
    hasOffice: !!ctx.companionOffice,
    ...appearanceOf(ctx.db.settings),
    ...audioProfile(ctx, bond),
  };
}

function audioProfile({ db: { settings } }: Pick<PageContext, "db">, bond: Bond): AudioProfile {
  return {
    canTranscribe: !!usableMediaModel(settings, "transcription"),
    muted: !!settings.muted || bond.speechMode === "text",
    modelVoice: bond.speechMode !== "system" && !!usableMediaModel(settings, "audio"),
    voiceURI: bond.character.voiceURI ?? "",
  };
}

async function perform(
  ctx: PageContext,
  { id, bondId, op, input }: CompanionJob,
  abort: AbortController,
  refreshBonds: () => void,
): Promise<unknown> {
  if (op === "settings") {
    ctx.openSettings("models");
    return true;
  }
  const bond = findBond(ctx, bondId);
  const office = () => {
    if (!ctx.companionOffice) throw new Error("这个版本的助手还不能接任务。");
    return ctx.companionOffice;
  };
  switch (op) {
    case "positions":
      return ctx.companionOffice?.positions(bondId) ?? [];
    case "voiceOptions":
      return audioProfile(ctx, bond);
    case "taskForJob": {
      const { jobId, goal } = fieldsOf(input);
      return office().dispatchTask(bondId, textOf(goal), textOf(jobId));
    }
    case "transcribe": {
      const cancel = () => void ctx.api.cancelModel(id).catch(console.error);
      abort.signal.addEventListener("abort", cancel);
      return ctx.api
        .transcribeVoice({ id, bytes: input as Uint8Array })
        .finally(() => abort.signal.removeEventListener("abort", cancel));
    }
  }
  const text = textOf(input).trim();
  if (!text) throw new Error("请填写内容。");
  switch (op) {
    case "chat": {
      const chatting = companionChat(ctx, bond, text, abort);
      // The page of bonds shows that somebody is answering, and takes no letter meanwhile.
      refreshBonds();
      return chatting.finally(refreshBonds);
    }
    case "task":
      return office().dispatchTask(bondId, text);
    case "taskView":
      await office().viewCompanionTask(bondId, text);
      return true;
    case "speak": {
      if (ctx.db.settings.muted) throw new Error("当前已开启全局静音。");
      const voice = bond.synthesisVoice || "alloy";
      const { signal } = abort;
      return (await ctx.api.generateMessageMedia({ kind: "audio", text, voice, signal })).dataUrl;
    }
    default:
      throw new Error("未知操作。");
  }
}
