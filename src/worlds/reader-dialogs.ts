import type { Save } from "../../contract/library";
import { textOf } from "../../contract/loose-values";
import type { SharedScene } from "../../contract/play";
import { keepEntries } from "../../kit/dialogs";
import { option, selectField, textField, trimmedEntry } from "../../kit/form-fields";
import { askForScenes } from "../../kit/invitation";
import { element, html } from "../../kit/markup";
import type { PageContext, ReaderNav } from "../../kit/page-context";
import { plainProse, showTexts } from "../../kit/reply-text";
import { dialog, field, saveDraft } from "../../kit/world-ui";
import { inviteFrom } from "../../library/invitations";
import { refuseWhilePlaying } from "../../service/replica-play-jobs";
import {
  advance,
  availableChoices,
  branchFrom,
  encountersIn,
  extend,
  knownBond,
  nodeAt,
  uid,
} from "../../story/world-engine";
import { hasFreeAction, latestTurn, standsAt } from "../../story/world-scene";
import { told } from "./ordinary-session";
import { registerPerson } from "./world-options";

/** The save in front of the user, and where its reader can go. */
export interface ReaderPlace {
  ctx: PageContext;
  save: Save;
  nav: ReaderNav;
}

/** The save queue tells the user of a failure. The change stays, and goes out with the next save. */
const keepChange = (ctx: PageContext, save: Save): void => void ctx.save(save).catch(() => {});

/** Its own window may delete a conversation while a dialog about it stands here. */
export function refuseDeleted({ replicaDeleted }: Save): void {
  if (replicaDeleted) throw new Error("存档已移除。");
}

export function setCheckpoint({ ctx, save, nav }: ReaderPlace): void {
  const turn = latestTurn(save);
  dialog(
    "设置检查点",
    field("name", "检查点名称", turn.title),
    async form => {
      const name = trimmedEntry(form, "name");
      if (!name) throw new Error("请填写名称");
      refuseDeleted(save);
      save.checkpoints ??= [];
      await ctx.writes.insert(save.checkpoints, { id: uid(), turnId: turn.id, name });
      ctx.toast("检查点已保存");
      nav.redraw();
    },
    "保存检查点",
  );
}

/**
 * The player writes what comes of an action. Every word is kept in the save as it is typed, and is there again until it is
 * played, whatever came between. Else what the model began is a beginning.
 */
export function writeTurn({ ctx, save, nav }: ReaderPlace): void {
  let turn = latestTurn(save);
  const keep = (entries: FormData) => {
    save.input = textOf(entries.get("action"));
    saveDraft(ctx, save, "handwritten", { action: save.input.trim(), text: textOf(entries.get("result")) });
  };
  const action = (save.input ?? "").trim();
  const { handwritten, responseDraft: reply } = save;
  const isReplyToThis = reply?.turnId === turn.id && (!action || reply.action === action);
  const draft = handwritten?.text ? handwritten : isReplyToThis ? reply : undefined;
  const box = dialog(
    "手写一个回合",
    html`${field("action", "你的行动", save.input || draft?.action, true)}
      <label class="ui-field"><span>行动结果</span><textarea name="result" rows="4" required>${draft?.text}</textarea></label>`,
    form => {
      refuseDeleted(save);
      keep(form);
      refuseWhilePlaying(save);
      const seen = standsAt(save, turn) ? turn.id : undefined;
      if (!seen) showScene();
      extend(save, trimmedEntry(form, "action"), trimmedEntry(form, "result"), "handwritten", seen);
      delete save.responseDraft;
      delete save.handwritten;
      keepChange(ctx, save);
      nav.redraw();
    },
    "写入存档",
  );
  /** Whoever sends the words once more knows what they follow now. */
  function showScene(): void {
    turn = latestTurn(save);
    const scene = html`
      <details class="wr-source" open><summary>本回合原文</summary>${told(save.book, turn)}</details>`;
    box.querySelector(".wr-source")?.remove();
    box.querySelector(".dlg-body")?.prepend(element(scene));
    showTexts(box);
  }
  box.classList.add("wr-write");
  const form = box.querySelector("form") as HTMLFormElement;
  form.addEventListener("input", () => keep(new FormData(form)));
  box.addEventListener("close", nav.redraw);
}

export function identifyPerson({ ctx, save, nav }: ReaderPlace): void {
  const turn = latestTurn(save);
  const box = dialog(
    "核对人物的出场片段",
    html`
      <details class="wr-source"><summary>本回合原文</summary><div class="wr-prose">${plainProse(turn.text)}</div></details>
      ${field("name", "实际到场并与你互动的人物称呼")}
      ${field("quote", "引用含称呼的原文片段", "", true)}
      ${field("description", "从这次相遇得知的人物特点", "", true, false)}
      <label class="ui-tick"><input type="checkbox" required><span>我已核实该人物在此回合实际出场。</span></label>`,
    form => {
      refuseDeleted(save);
      const text = (name: string) => trimmedEntry(form, name);
      registerPerson(save, turn.id, text("name"), text("quote"), text("description"));
      keepChange(ctx, save);
      nav.redraw();
    },
    "确认相遇",
  );
  showTexts(box);
  keepEntries(ctx, box, `${save.id} ${turn.id}`);
}

export function reviewTurn({ save }: ReaderPlace, turnId: string): void {
  const turn = save.turns.find(({ id }) => id === turnId);
  if (!turn) return;
  const action = turn.action
    ? html`<div class="wr-hand" translate="no">${turn.action}</div>`
    : html`<p class="rt-caption">开场</p>`;
  const title = html`<span translate="no">${turn.title}</span>`;
  const box = dialog(title, html`${action}${told(save.book, turn)}`);
  box.classList.add("wr-review");
  showTexts(box);
}

export function branchHere(place: ReaderPlace, turnId: string): void {
  dialog(
    "从此回合建立分支",
    field("name", "新分支名称", `${place.save.name} · 分支`),
    form => {
      const name = trimmedEntry(form, "name");
      if (!name) throw new Error("请填写名称");
      return enterBranch(place, turnId, name);
    },
    "建立并进入分支",
  );
}

/** Plays a turn once more, with another action, on a branch of its own. */
export function replayTurn(place: ReaderPlace, turnId: string): void {
  const { save } = place;
  const index = save.turns.findIndex(({ id }) => id === turnId);
  const turn = save.turns[index];
  const prior = save.turns[index - 1];
  if (!turn || !prior) return;
  const before = { book: save.book, turns: save.turns.slice(0, index) };
  const isFree = hasFreeAction(save.book, nodeAt(before));
  const choices = isFree ? [] : availableChoices(before);
  const box = dialog(
    "改写并建立新分支",
    html`
      ${textField("name", "新分支名称", { value: `${save.name} · 重演`, isProposed: true, required: true })}
      ${isFree && field("action", "改写玩家行动", turn.action, true)}
      ${
        choices.length > 0 &&
        selectField(
          "choice",
          "下一步行动",
          html`${choices.map(({ label }, at) => option(at, label, label === turn.action, "no"))}`,
        )
      }
      <p class="l-muted">会从行动发生前的回合分支，原走向可以继续回看。</p>`,
    form => {
      const name = trimmedEntry(form, "name");
      const action = trimmedEntry(form, "action");
      if (!name || (isFree && !action)) throw new Error("请填写名称和行动");
      return enterBranch(place, prior.id, name, action, choices.length ? Number(form.get("choice")) : undefined);
    },
    "进入重演分支",
  );
  keepEntries(place.ctx, box, `${save.id} ${turn.id}`);
}

async function enterBranch(
  { ctx, save, nav }: ReaderPlace,
  turnId: string,
  name: string,
  draft = "",
  choiceIndex?: number,
): Promise<void> {
  const branch = branchFrom(save, turnId, name);
  const choice = choiceIndex === undefined ? undefined : availableChoices(branch)[choiceIndex];
  if (choice) advance(branch, choice, turnId);
  else branch.input = draft;
  await ctx.writes.insert(ctx.db.saves, branch);
  nav.read(branch.id);
}

/** Opens the chat with someone met in the save, or asks whether there should be one. */
export async function inviteCharacter({ ctx, save }: ReaderPlace, characterId: string): Promise<void> {
  const take = async (scenes?: SharedScene[]) => {
    const bond = await inviteFrom(ctx, save, characterId, false, scenes);
    ctx.openBond(bond.id);
  };
  if (knownBond(ctx.db.bonds, save, characterId)) return take();
  const meeting = encountersIn(save).find(({ character }) => character.id === characterId);
  if (!meeting) throw new Error("尚未在此存档遇见这名角色");
  askForScenes(ctx, save, meeting, take);
}
