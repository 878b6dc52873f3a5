import type { Save } from "../../contract/library";
import { html, type Markup } from "../../kit/markup";
import { findMeetings, turnsAtOnce } from "../../kit/meetings";
import type { PageContext } from "../../kit/page-context";
import { avatar, button, empty } from "../../kit/world-ui";
import { peopleIn } from "../../story/people";
import type { Meeting } from "../../story/replica-relationships";
import { encountersIn } from "../../story/world-engine";
import { latestTurn } from "../../story/world-scene";
import { openSave } from "./open-save";

export function peopleTab(ctx: PageContext, save: Save, met: Meeting[] | null): Markup {
  const known = new Set(ctx.db.bonds.filter(bond => bond.saveId === save.id).map(bond => bond.character.id));
  return html`
    <section class="wr-people">
      <div>
        <header class="ui-head"><h2>相遇角色</h2>${button("identify", "从本回合识别人物", "", "text")}</header>
        ${met?.map(
          ({ character, turn }) => html`
            <div class="wr-person" data-key="${character.id}" role="group" aria-label="${character.name}">
              ${avatar(character)}
              <div><h3 translate="no">${character.name}</h3><p translate="no">${character.description}</p>
                <small class="rt-caption"><span>初遇于</span> <span translate="no">${turn.title}</span></small></div>
              ${button("invite", known.has(character.id) ? "打开聊天" : "邀请聊天", character.id)}
            </div>`,
        )}
        ${met?.length === 0 && empty("你们还未相遇", "沿作品中的行动继续游玩，遇见的人物会出现在这里。", otherPeople)}
      </div>
    </section>`;
}

const otherPeople = html`<p>正文里写到的其他人，可用「从本回合识别人物」加入。</p>`;

/** Everybody met in the save. A long one is searched in pieces first; the page is then drawn again. */
export function meetingsOf(save: Save, redraw: () => void): Meeting[] | null {
  const people = save.localCharacters?.length ?? 0;
  const open = openSave(save);
  if (open.searched === people || save.turns.length <= turnsAtOnce) {
    open.searched = people;
    return encountersIn(save);
  }
  if (open.searched !== "running") {
    open.searched = "running";
    findMeetings(save)
      .then(() => {
        open.searched = people;
        redraw();
      })
      .catch(console.error);
  }
  return null;
}

/** A button for each person whom the current turn brings to the player. */
export const meetingButtons = (save: Save): Markup =>
  html`${peopleIn(save, latestTurn(save)).map(
    ({ id, name }) =>
      html`<button type="button" class="wr-btn text small" data-act="invite" data-id="${id}"><span class="wr-with"><span>与</span><span translate="no">${name}</span><span>建立羁绊</span></span></button>`,
  )}`;
