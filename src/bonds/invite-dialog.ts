import type { Library, Save } from "../../contract/library";
import type { SharedScene } from "../../contract/play";
import { latestFirst } from "../../kit/dates";
import { topmostDialog } from "../../kit/dialogs";
import { option, selectField, tick } from "../../kit/form-fields";
import { askForScenes, wholeMeeting } from "../../kit/invitation";
import { html, type Markup } from "../../kit/markup";
import { findMeetings } from "../../kit/meetings";
import type { PageContext } from "../../kit/page-context";
import { showTexts } from "../../kit/reply-text";
import { avatar, dialog } from "../../kit/world-ui";
import { inviteFrom } from "../../library/invitations";
import type { Meeting } from "../../story/replica-relationships";
import { knownBond, meetingText } from "../../story/world-engine";
import { latestTurn } from "../../story/world-scene";
import { livingSaves, pageOf, writeNext } from "./bonds-page";

/** Somebody met in a save. */
export interface Encounter extends Meeting {
  save: Save;
}

/** The people met in the saves, in the order given. */
async function findEncounters(saves: Save[]): Promise<Encounter[]> {
  const found: Encounter[] = [];
  for (const save of saves)
    if (!save.archived) found.push(...(await findMeetings(save)).map(meeting => ({ ...meeting, save })));
  return found;
}

/** The latest three whom the reader has met and not yet taken along. */
export async function recentEncounters(db: Library): Promise<Encounter[]> {
  const saves = livingSaves(db).sort(latestFirst);
  const recent: Encounter[] = [];
  for (const save of saves) {
    const known = new Set(db.bonds.filter(({ saveId }) => saveId === save.id).map(({ character }) => character.id));
    recent.push(...(await findEncounters([save])).filter(({ character }) => !known.has(character.id)));
    if (recent.length >= 3) break;
  }
  return recent.slice(0, 3);
}

export async function picker(ctx: PageContext, preferred?: Encounter): Promise<void> {
  const saves = livingSaves(ctx.db);
  const choices = await findEncounters(saves);
  // In long saves that takes a moment, in which they may have pressed again or gone on.
  if (ctx.root.hidden || topmostDialog()) return;
  if (choices.length === 0) {
    const advice = saves.length
      ? "当前存档尚无可邀请角色。打开一个存档，沿剧情与角色相遇后再来。"
      : "先进入一部互动作品，亲自遇见角色后，即可带着那段记忆邀请对方。";
    dialog("从存档邀请", html`<p>${advice}</p>`, () => ctx.go("worlds"), "前往汐屿轮回");
    return;
  }
  const box = dialog(
    "从存档邀请",
    html`
      <div class="bd-from">
        ${selectField("book", "选择作品")}${selectField("save", "选择存档")}${selectField("person", "已相遇的角色")}
      </div>
      <div class="bd-preview"></div>
      ${tick("independent", "在当前回合建立独立的关系副本")}`,
    async form => {
      const { save, ...meeting } = chosen();
      const { id } = meeting.character;
      const isIndependent = form.has("independent");
      const take = async (scenes?: SharedScene[]) => {
        const bond = await inviteFrom(ctx, save, id, isIndependent, scenes);
        Object.assign(pageOf(ctx.db), { activeId: bond.id, archived: false, tab: "chat" });
        pageOf(ctx.db).redraw?.();
        writeNext();
      };
      if (knownBond(ctx.db.bonds, save, id, isIndependent)) await take();
      else askForScenes(ctx, save, meeting, take);
    },
    "打开vozi",
  );
  box.classList.add("bd-wide");

  const select = (name: string) => box.querySelector(`[name=${name}]`) as HTMLSelectElement;
  const [books, playthroughs, people] = [select("book"), select("save"), select("person")];
  const inSave = () => choices.filter(({ save }) => save.id === playthroughs.value);
  const chosen = () => inSave()[people.selectedIndex] as Encounter;
  const showPeople = () => {
    people.innerHTML = String(
      html`${inSave().map(({ character, turn }, at) => option(at, `${character.name} · ${turn.title}`, false, "no"))}`,
    );
    showPreview();
  };
  const showSaves = () => {
    const ids = new Set(choices.filter(({ save }) => save.bookId === books.value).map(({ save }) => save.id));
    const listed = saves.filter(({ id }) => ids.has(id));
    playthroughs.innerHTML = String(html`${listed.map(({ id, name }) => option(id, name, false, "no"))}`);
    showPeople();
  };
  const showPreview = () => {
    (box.querySelector(".bd-preview") as HTMLElement).innerHTML = String(preview(chosen()));
    showTexts(box);
  };
  const titles = new Map<string, string>();
  for (const { save } of choices) if (!titles.has(save.bookId)) titles.set(save.bookId, save.book.title);
  books.innerHTML = String(html`${[...titles].map(([id, title]) => option(id, title, false, "no"))}`);
  books.addEventListener("change", showSaves);
  playthroughs.addEventListener("change", showPeople);
  people.addEventListener("change", showPreview);

  if (preferred) books.value = preferred.save.bookId;
  showSaves();
  if (preferred) {
    playthroughs.value = preferred.save.id;
    showPeople();
    people.selectedIndex = inSave().findIndex(({ character }) => character.id === preferred.character.id);
    showPreview();
  }
}

function preview({ save, ...meeting }: Encounter): Markup {
  const { character, turn } = meeting;
  return html`
    ${avatar(character)}
    <div>
      <h3 translate="no">${character.name}</h3>
      <p class="l-muted" translate="no">${save.book.title} · ${turn.title}</p>
      <blockquote translate="no">${meetingText(save, meeting)}</blockquote>
      <p translate="no">${character.description}</p>
      <p class="l-muted"><span>邀请于第 ${save.turns.length} 回合</span> · <span translate="no">${latestTurn(save).title}</span></p>
      ${wholeMeeting(meeting)}
    </div>`;
}
