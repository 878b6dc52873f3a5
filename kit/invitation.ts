import type { Character, Save } from "../contract/library";
import type { GuestScenes, SharedScene } from "../contract/play";
import type { Meeting } from "../story/replica-relationships";
import { readScenes, wordsMark } from "../story/shared-scenes";
import { meetingText, scenesWith } from "../story/world-engine";
import { html, type Markup } from "./markup";
import type { PageContext } from "./page-context";
import { passageOf, showTexts } from "./reply-text";
import { showScenes } from "./scene-list";
import { dialog } from "./world-ui";

interface SceneDialog {
  title: string;
  /** What stands above the scenes. */
  body: Markup;
  offer: GuestScenes & { from?: number };
  submitLabel: string;
  take(scenes: SharedScene[]): Promise<void>;
}

/** A dialog in which a player ticks what somebody is to remember of a story. */
export function sceneDialog(
  { api }: Pick<PageContext, "api">,
  save: Save,
  character: Character,
  { title, body, offer, submitLabel, take }: SceneDialog,
): void {
  const words = wordsMark(save);
  const submitChosen = () => {
    // What somebody can't know is counted in the sentences as they stood.
    if (wordsMark(save) !== words) throw new Error("故事刚刚有改动，请重新打开并选择场景。");
    return take(list.chosen());
  };
  const box = dialog(title, html`${body}<section class="l-shared"></section>`, submitChosen, submitLabel);
  const section = box.querySelector(".l-shared") as Element;
  const submit = box.querySelector("[type=submit]") as HTMLButtonElement;
  const list = showScenes(
    section,
    {
      ...offer,
      find: (left, signal, until) => readScenes(save, character, left, { chat: api.chat, signal, from: until }),
    },
    isSearching => {
      submit.disabled = isSearching;
    },
  );
  box.addEventListener("close", list.stop);
  showTexts(box);
  // In a low window they would lie below what is told of the meeting.
  section.scrollIntoView({ block: "end" });
}

/** Asks what somebody met in a save is to remember who is taken along. */
export function askForScenes(
  ctx: Pick<PageContext, "api" | "db">,
  save: Save,
  meeting: Meeting,
  take: SceneDialog["take"],
): void {
  const { character } = meeting;
  sceneDialog(ctx, save, character, {
    title: `邀请${character.name}`,
    body: html`
      <p translate="no">${character.description}</p>
      <p class="l-muted"><span translate="no">${save.name}</span> · <span>玩家身份：</span><span translate="no">${save.identity}</span> · <span>邀请于第 ${save.turns.length} 回合</span></p>
      ${wholeMeeting(meeting)}
      <h3>共同记忆</h3>
      <blockquote class="wr-memory" translate="no">${meetingText(save, meeting)}</blockquote>`,
    offer: scenesWith(save, meeting, ctx.db.settings.connections),
    submitLabel: "建立羁绊",
    take,
  });
}

/** Where the two met, and met again as the story says by itself. */
export const wholeMeeting = ({ turn, visits }: Meeting): Markup => html`
  <details class="wr-source">
    <summary>查看相遇原文和后续共同经历</summary>
    <div class="wr-prose" translate="no">${passageOf(turn.text)}${Array.from(visits.keys())
      .slice(1)
      .map(({ title, action }) => html`<p>${title} · ${action}</p>`)}</div>
  </details>`;
