import type { Cut } from "../../contract/bridge";
import { cutText } from "../../contract/chat";
import { cloneTree } from "../../contract/clone-tree";
import type { Draft, Flags, Save, Turn } from "../../contract/library";
import { openDialog, showInDialog } from "../../kit/dialogs";
import { writeInto } from "../../kit/field-steps";
import { icon } from "../../kit/icons";
import { element, html, type Markup, runActs } from "../../kit/markup";
import type { PageContext } from "../../kit/page-context";
import { plainProse, showTexts } from "../../kit/reply-text";
import { redraw } from "../../kit/world-redraw";
import { defaultFields } from "../../service/replica-play-saves";
import { parseFlagText } from "../../story/author-model";
import { matchedEntries } from "../../story/author-rules";
import { publicWorld } from "../../story/package-world";
import { playedConfig, siteAction, siteDisplay } from "../../story/site-story";
import { advance, availableChoices, extend, generateStory, nodeAt, startSave } from "../../story/world-engine";
import { hasFreeAction, latestTurn, sceneEnded, sceneMode } from "../../story/world-scene";
import { holdPlaytest, mayLoseWords } from "./author-dialogs";
import { neededFlags } from "./choice-conditions";
import { act } from "./draft-fields";
import { mediaHTML } from "./draft-views";

/** A playthrough that only its author sees, with the way back through its steps. */
interface Playtest {
  save: Save;
  /** How many of its last turns can be taken back. */
  steps: number;
  call?: AbortController;
}

/** Steps through a draft, and shows what the story knows at each step. */
export function preview(ctx: PageContext, draft: Draft, startId?: string): void {
  if (draft.book.nodes.length === 0) throw new Error("请先添加节点。");
  const book = publicWorld(draft.book);
  if (startId) book.opening = startId;
  const fresh = () => startSave(book, "草稿试玩", book.playerIdentity || "旅人", book.opening, defaultFields(book));
  const test: Playtest = { save: fresh(), steps: 0 };
  const box = openDialog(html`
    <dialog class="l-dialog la-playtest" aria-labelledby="playtest-title" tabindex="-1">
      <header><h2 id="playtest-title">草稿试玩</h2><button type="button" class="l-close" data-end aria-label="关闭">${icon("x", 18)}</button></header>
      <div class="dlg-body"><div></div></div>
    </dialog>`);
  const body = box.querySelector(".dlg-body") as HTMLElement;
  const scene = body.firstElementChild as HTMLElement;
  let shown: Turn | undefined;
  const field = (name: string) => body.querySelector<HTMLTextAreaElement>(`[name=${name}]`)?.value.trim() ?? "";
  const write = (name: string, text: string) => {
    const place = body.querySelector<HTMLTextAreaElement>(`[name=${name}]`);
    if (place) writeInto(place, text);
  };
  box.addEventListener("close", () => test.call?.abort());
  const isKept = ({ id }: Turn) => draft.testSession?.turns.some(one => one.id === id);
  const hasOwnTurn = () => test.save.turns.some(turn => turn.kind === "manual" && turn.text && !isKept(turn));
  const close = holdPlaytest(box, () => !!field("result") || hasOwnTurn());
  const begin = async (save: Save, label: string) => {
    if (!hasOwnTurn() || (await mayLoseWords(label))) Object.assign(test, { save, steps: 0 });
  };

  /** Opened folds stay open, and what is being written stays. */
  function draw(): void {
    const turn = latestTurn(test.save);
    redraw(scene, view(test, draft));
    if (turn !== shown) {
      body.scrollTop = 0;
      write("flags", JSON.stringify(turn.flags));
    }
    shown = turn;
    showTexts(box);
    if (!box.contains(document.activeElement)) box.focus();
  }
  /** Whatever goes wrong leaves the test where it is, with all that was typed. */
  const step = (run: (id: string) => unknown) => async (id: string) => {
    body.querySelector(".dlg-alert")?.remove();
    try {
      await run(id);
      draw();
    } catch (error) {
      if (box.open) showInDialog(box, error);
    }
  };

  async function play(kind: "manual" | "model"): Promise<void> {
    const { save } = test;
    const before = latestTurn(save);
    const asked = field("action");
    if (!asked) throw new Error("请输入测试行动。");
    let action = asked;
    let result = field("result");
    const config = playedConfig(book);
    if (kind === "model") {
      test.call?.abort();
      const { signal } = (test.call = new AbortController());
      const buttons = [...body.querySelectorAll<HTMLButtonElement>("[data-act]:not([data-act=end])")];
      const tide = element(html`<div class="ui-tide"></div>`);
      body.before(tide);
      for (const button of buttons) button.disabled = true;
      const { connections } = ctx.db.settings;
      try {
        const onCut = (cut: Cut) => ctx.toast(cutText(cut));
        result = await generateStory(save, action, {}, { chat: ctx.api.chat, connections, signal, onCut });
      } finally {
        tide.remove();
        for (const button of buttons) button.disabled = false;
      }
      if (!box.open) return;
    } else if (config) action = siteAction(config, action);
    extend(save, action, result, kind, before.id);
    test.steps++;
    // What has been written since is the next action.
    if (field("action") === asked) write("action", "");
    if (kind === "manual") write("result", "");
  }

  runActs(ctx, body, {
    choose: step(index => {
      const choice = availableChoices(test.save)[Number(index)];
      if (!choice) return;
      advance(test.save, choice);
      test.steps++;
    }),
    "play-manual": step(() => play("manual")),
    "play-model": step(() => play("model")),
    "apply-flags": step(() => {
      latestTurn(test.save).flags = parseFlagText(field("flags"));
    }),
    rewind: step(() => {
      const gone = test.save.turns.pop();
      test.steps--;
      if (gone?.kind !== "manual") return;
      draw();
      write("action", gone.action);
      write("result", [gone.text, field("result")].filter(Boolean).join("\n"));
    }),
    resume: step(() => draft.testSession && begin(cloneTree(draft.testSession), "继续测试档")),
    keep: step(async () => {
      await ctx.writes.change(draft, { testSession: cloneTree(test.save) });
      ctx.toast("测试档已独立保存。");
    }),
    restart: step(() => begin(fresh(), "重新试玩")),
    end: close,
  });
  draw();
}

function view({ save, steps }: Playtest, draft: Draft): Markup {
  const { book } = save;
  const node = nodeAt(save);
  const turn = latestTurn(save);
  const people = (node.encounters ?? []).map(id => book.characters.find(one => one.id === id)?.name ?? "缺失角色");
  const assets = (node.media ?? []).map(id => book.assets?.find(one => one.id === id));
  const open = availableChoices(save);
  const ways = sceneEnded(node)
    ? html`<p class="la-note">已抵达结局</p>`
    : open.length > 0
      ? html`<div class="wr-choices">${open.map(({ label }, index) => html`<button type="button" data-act="choose" data-id="${index}" translate="no">${label || "无标题选项"}</button>`)}</div>`
      : (sceneMode(book, node) === "choice" || node.choices.length > 0) &&
        html`<p class="la-note">当前没有满足条件的选项。</p>`;
  return html`
    <p class="l-muted" translate="no">${book.title || "未命名世界"}</p>
    <h3 translate="no">${node.title || "未命名节点"}</h3>
    <div class="wr-prose" translate="no">${plainProse(siteDisplay(book, turn.text) || "此节点尚未填写正文。")}</div>
    <div class="la-media">${assets.map(mediaHTML)}</div>
    ${people.length > 0 && html`<p class="la-note"><span>在此相遇</span> · <span translate="no">${people.join("、")}</span></p>`}
    ${ways}
    ${
      hasFreeAction(book, node) &&
      html`<details class="la-fold" data-key="free"><summary>测试自由行动</summary><div class="la-form">
        <label class="ui-field"><span>你的行动</span><input name="action" translate="no"></label>
        <label class="ui-field"><span>手写结果</span><textarea class="st-sheet book" name="result" style="--rows:2" translate="no"></textarea></label>
        <div class="ui-actions">${act("play-manual", "推进手写回合", "", "")}${act("play-model", "测试模型叙事", "", "")}</div>
      </div></details>`
    }
    <details class="la-fold" data-key="flags"><summary>试玩变量</summary>${inside(save)}</details>
    <div class="ui-actions la-publish">
      ${steps > 0 && act("rewind", "返回上一步", "", "text", html`data-steps`)}${draft.testSession && act("resume", "继续测试档")}${act("keep", "保存测试档")}${act("restart", "重新试玩")}${act("end", "结束试玩", "", "primary")}
    </div>`;
}

/** What a reader never sees: flags and what changed them, closed ways, and the lore that the model would get. */
function inside(save: Save): Markup {
  const { book } = save;
  const node = nodeAt(save);
  const { flags, text, action } = latestTurn(save);
  const entries = matchedEntries(book, `${text} ${action}`, flags, { audience: "model" }).map(({ name }) => name);
  const { style, perspective } = book.narration ?? {};
  const rows: [label: string, value: string][] = [
    ["状态变化：", flagChanges(save)],
    ["未开放选项：", closedChoices(save).join("；")],
    ["命中条目：", entries.join("、")],
    ["叙事设置：", [sceneMode(book, node), style, perspective].filter(Boolean).join(" / ")],
  ];
  return html`
    <pre translate="no">${JSON.stringify(flags, null, 2)}</pre>
    ${rows.map(([label, value]) => html`<p class="la-note"><span>${label}</span>${value ? html`<span translate="no">${value}</span>` : "无"}</p>`)}
    <div class="la-form">
      <label class="ui-field"><span>测试变量</span><input name="flags" value="${JSON.stringify(flags)}" translate="no"></label>
      <div>${act("apply-flags", "应用测试变量", "", "small")}</div>
    </div>`;
}

const shown = (value: unknown): string => JSON.stringify(value ?? null);

export function flagChanges({ turns }: Pick<Save, "turns">): string {
  const now: Flags = turns.at(-1)?.flags ?? {};
  const before: Flags = turns.at(-2)?.flags ?? {};
  return Object.keys(now)
    .filter(name => shown(now[name]) !== shown(before[name]))
    .map(name => `${name}：${shown(before[name])} → ${shown(now[name])}`)
    .join("；");
}

/** The ways that the node has and the reader doesn't, with what is missing. */
export function closedChoices(save: Save): string[] {
  const open = new Set(availableChoices(save));
  const { flags } = latestTurn(save);
  return nodeAt(save)
    .choices.filter(choice => !open.has(choice))
    .map(choice => {
      const missing = Object.entries(neededFlags(choice)).filter(([name, value]) => flags[name] !== value);
      const reasons = missing.map(([name, value]) => `${name} 需要 ${shown(value)}，当前 ${shown(flags[name])}`);
      return `${choice.label} · ${reasons.join("、")}`;
    });
}
