import type { Bond, BondMemory, Turn } from "../../contract/library";
import { asDanger, keepEntries } from "../../kit/dialogs";
import { textField, tick, trimmedEntry } from "../../kit/form-fields";
import { sceneDialog } from "../../kit/invitation";
import { html } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { emphasised, passageOf, plainProse, showTexts } from "../../kit/reply-text";
import { avatar, dialog, field, when } from "../../kit/world-ui";
import { isScene } from "../../story/bond-memory";
import { isCharacterCard } from "../../story/book-kind";
import { cardName } from "../../story/people";
import { offerScene, scenesOf } from "../../story/shared-scenes";
import { sceneMemories, stamp, withScenes } from "../../story/world-engine";
import {
  addMemory,
  correctMemory,
  isPromise,
  keepMessage,
  keepTrait,
  memoryOf,
  removeMemory,
  sharedText,
} from "./bond-memories";
import { appendPair, replyTo } from "./bond-replies";
import { followThread } from "./bond-thread";
import { changeBond, isShown, pageOf, sourceSave } from "./bonds-page";
import { openBondCard } from "./card-studio";

/** The passage in which the two met. */
export function showFirstMeeting(ctx: PageContext, bond: Bond): void {
  const { title, excerpt, encounter, turnId } = bond.origin;
  const turn = sourceSave(ctx.db, bond)?.turns.find(({ id }) => id === turnId);
  const box = dialog(
    html`<span translate="no">${title}</span>`,
    html`
      <div class="wr-prose" translate="no">${passageOf(excerpt || turn?.text || encounter)}</div>
      <p class="l-muted"><span translate="no">${bond.saveName}</span>${
        !turn && html` · <span>来源存档原文缺失，显示邀请时摘录</span>`
      }</p>`,
  );
  showTexts(box);
}

export function writeByHand(ctx: PageContext, bond: Bond): void {
  if (replyTo(bond)) return;
  const { draft } = bond;
  const box = dialog(
    "手写对话",
    html`${field("question", "你说", draft, true)}${field("answer", `${bond.character.name}的回复`, bond.replyDraft, true)}`,
    async form => {
      const pair: [string, string] = [trimmedEntry(form, "question"), trimmedEntry(form, "answer")];
      // What was dictated meanwhile is not part of the question.
      const rest = () => (bond.draft === draft ? "" : (bond.draft ?? ""));
      await appendPair(ctx, bond, pair, "handwritten", rest);
      followThread(bond);
      pageOf(ctx.db).redraw?.();
    },
    "保存对话",
  );
  keepEntries(ctx, box, bond.id);
}

export function editMemory(ctx: PageContext, bond: Bond, memory?: BondMemory): void {
  const box = dialog(
    memory ? "更正共同记忆" : "添加共同记忆",
    html`${textField("text", "角色可以记住的事情", { value: memory?.text, required: true, rows: 4, face: "book" })}${
      memory?.messageId && html`<p class="l-muted">更正后，对方记得的是这里写下的内容，原消息不再发给模型。</p>`
    }`,
    async form => {
      const text = trimmedEntry(form, "text");
      await changeBond(ctx, bond, now =>
        memory ? correctMemory(now, memory.id, text) : addMemory(now, { text, source: "手动补充", at: stamp() }),
      );
      if (!memory) showNewest(ctx, bond);
    },
    "保存记忆",
  );
  keepEntries(ctx, box, (memory ?? bond).id);
}

/** The newest memory stands at the end of all. */
function showNewest({ db }: PageContext, bond: Bond): void {
  if (!isShown(db, bond)) return;
  const page = pageOf(db);
  page.tab = "memory";
  page.redraw?.();
  document.querySelector(".bd-memories > :last-child")?.scrollIntoView({ block: "nearest" });
}

export function deleteMemory(ctx: PageContext, bond: Bond, memory: BondMemory): void {
  const confirm = dialog(
    "删除这条共同记忆？",
    html`<p>以后发送给模型的记忆会移除这段内容。</p>${
      memory.messageId && tick("message", "同时清除产生这条记忆的本地聊天消息")
    }`,
    form => changeBond(ctx, bond, now => removeMemory(now, memory.id, form.has("message"))),
    "删除记忆",
  );
  asDanger(confirm);
}

export function showEvidence(ctx: PageContext, bond: Bond, memory: BondMemory): void {
  const { messageId, turnId, excerpt } = memory;
  const message = bond.messages.find(({ id }) => id === messageId);
  const turn = sourceSave(ctx.db, bond)?.turns.find(({ id }) => id === turnId);
  const place = messageId
    ? html`vozi · ${message ? when(message.at) : html`<span>原消息</span>`}`
    : html`<span translate="no">${bond.saveName} · ${turn?.title ?? bond.origin.title}</span>`;
  const first = turnId && turnId === bond.origin.turnId ? bond.origin.excerpt : "";
  const text = excerpt || first || turn?.text || message?.text || "这段原文已不在本机。";
  const box = dialog(
    "记忆出处",
    html`<p class="l-muted">${place}</p><div class="wr-prose" translate="no">${passageOf(text)}</div>`,
  );
  showTexts(box);
}

export function keepFromChat(ctx: PageContext, bond: Bond, messageId: string): void {
  const message = bond.messages.find(({ id }) => id === messageId);
  if (!message || memoryOf(bond, messageId)) return;
  const box = dialog(
    isPromise(message) ? "确认这次约定" : "从聊天建立记忆",
    field("text", "记忆内容", message.text, true),
    form => changeBond(ctx, bond, now => keepMessage(now, message, trimmedEntry(form, "text"))),
    "保存记忆",
  );
  keepEntries(ctx, box, message.id);
}

export function recordTrait(ctx: PageContext, bond: Bond): void {
  const { excerpt } = bond.origin;
  if (!excerpt) throw new Error("没有保存初遇原文。");
  const box = dialog(
    "记录人物特点",
    html`
      <p class="l-muted">只选这条时间线亲眼见到的行为或听到的原话。</p>
      <blockquote class="bd-excerpt" translate="no">${plainProse(excerpt)}</blockquote>
      ${field("quote", "引用一段原文", "", true)}${field("trait", "你从中认识到的特点", "", true)}`,
    async form => {
      await changeBond(ctx, bond, now => keepTrait(now, trimmedEntry(form, "quote"), trimmedEntry(form, "trait")));
      showNewest(ctx, bond);
    },
    "确认记住",
  );
  showTexts(box);
  keepEntries(ctx, box, bond.id);
}

/** Takes in what else the two went through in the same save. */
export function importLater(ctx: PageContext, bond: Bond): void {
  const save = sourceSave(ctx.db, bond);
  if (!save) throw new Error("来源存档已移除，无法再选择后续经历");
  const remembered = bond.memories.filter(isScene);
  // Of older memories, which name no scene, many hold a line about it and no more. What the user has taken out stays out.
  const isKnown = ({ id, text }: Turn) =>
    remembered.some(
      ({ turnId, excerpt, scene, excluded }) => turnId === id && (excluded || (scene && excerpt === text)),
    );
  const invited = save.turns.findIndex(({ id }) => id === (bond.inviteTurn ?? bond.origin.turnId));
  if (invited < 0) throw new Error("来源存档已改变，无法确认邀请后的共同经历。");
  const scenes = scenesOf(save).filter(turn => !isKnown(turn));
  if (scenes.length === 0) throw new Error("此分支尚未再次遇见对方，继续游玩后再选择");
  // Where an invitation brought no scene along, none has been looked for yet.
  const hasScenes = bond.memories.some(({ scene }) => scene);
  sceneDialog(ctx, save, bond.character, {
    title: "带入后续经历",
    body: html`<p class="l-muted">请选择同一分支中与对方亲历的片段，并核对拟带入的事实。</p>`,
    offer: {
      scenes: scenes.map(turn => offerScene(save, turn)),
      certain: [],
      left: ctx.db.settings.connections.length > 0 ? save.turns.length : 0,
      from: hasScenes ? 1 + Math.max(invited, save.turns.findLastIndex(isKnown)) : 0,
    },
    submitLabel: "加入共同记忆",
    async take(chosen) {
      const memories = sceneMemories(save, bond.character, chosen);
      if (memories.length === 0) throw new Error("请先勾选对方在场的场景。");
      await ctx.writes.change(bond, before => ({ memories: withScenes(before.memories, memories) }));
      showNewest(ctx, bond);
    },
  });
}

/** A few shared memories to look at, or to keep as a picture. */
export function showMemoryCard(bond: Bond): void {
  const memories = bond.memories.filter(({ excluded }) => !excluded).slice(0, 4);
  dialog(
    "共同回忆卡",
    html`<article class="bd-keepsake">
      ${avatar(bond.character)}
      <h3 translate="no">${cardName(bond)}与你</h3>
      <p class="l-muted" translate="no">${bond.title} · ${bond.origin.title}</p>
      ${
        memories.length
          ? memories.map(({ text }) => html`<p class="bd-remembered" translate="no">${emphasised(text)}</p>`)
          : html`<p>添加共同记忆后即可制作回忆卡。</p>`
      }
    </article>`,
  );
}

/** Opens the card made from somebody, or asks what of the two goes into it. */
export async function cardFromBond(ctx: PageContext, bond: Bond): Promise<void> {
  const redraw = () => pageOf(ctx.db).redraw?.();
  const { drafts } = ctx.db;
  if (drafts.some(({ id, book }) => id === bond.cardDraftId && isCharacterCard(book)))
    return openBondCard(ctx, bond, redraw);
  const memories = bond.memories.filter(({ excluded }) => !excluded);
  dialog(
    "从羁绊制作角色卡",
    html`
      <p>角色姓名、头像与设定会带入新卡。勾选你希望写入卡片并随导出分享的共同记忆。</p>
      ${memories.map(({ id, text }) => tick(id, html`<span class="bd-remembered" translate="no">${emphasised(text)}</span>`))}`,
    form => openBondCard(ctx, bond, redraw, sharedText(memories.filter(({ id }) => form.has(id)))),
    "创建并编辑",
  );
}
