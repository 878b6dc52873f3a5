import type { Save } from "../../contract/library";
import { option, selectField } from "../../kit/form-fields";
import { html, type Markup } from "../../kit/markup";
import { redraw } from "../../kit/world-redraw";
import { dialog } from "../../kit/world-ui";
import { turnCount } from "./world-timelines";

/** Two saves side by side from where their ways part, and the branches that all of them form. */
export function compareSaves(saves: Save[]): void {
  const picker = (field: string, label: string, chosen: number) => {
    const choices = saves.map(({ name, version }, at) => option(at, `${name} · v${version}`, at === chosen, "no"));
    return selectField(field, label, html`${choices}`);
  };
  const box = dialog(
    "周目对照",
    html`
      <div class="wr-compare">${picker("left", "左侧存档", 0)}${picker("right", "右侧存档", 1)}</div>
      <details class="wr-tree"><summary>分支树</summary>${branchTree(saves)}</details>
      <div class="wr-compared"></div>`,
  );
  box.classList.add("wr-wide");
  const [left, right] = box.querySelectorAll("select");
  const draw = () => {
    const [one, other] = [saves[Number(left?.value)], saves[Number(right?.value)]];
    if (one && other) redraw(box.querySelector(".wr-compared") as HTMLElement, comparison(one, other));
  };
  box.addEventListener("change", draw);
  draw();
}

function comparison(left: Save, right: Save): Markup {
  const shared = sharedTurns(left, right);
  return html`
    <p class="l-muted" role="status">共有 ${shared} 个相同行动回合</p>
    <div class="wr-compare">${[left, right].map(
      save => html`
        <section>
          <h3 translate="no">${save.name}</h3>
          <p class="l-muted"><span translate="no">${save.identity}</span> · ${turnCount(save)}</p>
          <ol start="${shared + 1}" translate="no">${save.turns
            .slice(shared)
            .map(turn => html`<li><b>${turn.title}</b><small>${turn.action || "开场"}</small></li>`)}</ol>
        </section>`,
    )}</div>`;
}

/** Branches keep the ids of the turns that they share. */
function sharedTurns(left: Save, right: Save): number {
  const parting = left.turns.findIndex((turn, index) => turn.id !== right.turns[index]?.id);
  return parting < 0 ? left.turns.length : parting;
}

function branchTree(saves: Save[]): Markup {
  const ids = new Set(saves.map(save => save.id));
  const drawn = new Set<Save>();
  const level = (branches: Save[]): Markup => html`
    <ul class="wr-branches">${branches.map(save => {
      if (drawn.has(save)) return "";
      drawn.add(save);
      const children = saves.filter(one => one.parent?.saveId === save.id);
      return html`<li><span translate="no">${save.name}</span>${children.length > 0 && level(children)}</li>`;
    })}</ul>`;
  return level(saves.filter(save => !save.parent || !ids.has(save.parent.saveId)));
}
