import type { MediaModelKind, Settings } from "../../contract/library";
import { icon } from "../../kit/icons";
import { fill, html, runActs } from "../../kit/markup";
import type { PageContext, SettingsTab } from "../../kit/page-context";
import { tabByKey } from "../../kit/tabs";
import { showActivity } from "./settings-activity";
import { showAppearance } from "./settings-appearance";
import { dataActs, showData } from "./settings-data";
import type { SettingsFrame } from "./settings-frame";
import { modelActs, showModels } from "./settings-models";

interface Tab {
  key: SettingsTab;
  label: string;
  icon: string;
  show(page: HTMLElement, ctx: PageContext): void;
}

const tabs: Tab[] = [
  { key: "models", label: "模型连接", icon: "model", show: showModels },
  { key: "appearance", label: "阅读与外观", icon: "palette", show: showAppearance },
  { key: "data", label: "备份与资料", icon: "folder", show: showData },
  { key: "activity", label: "近期记录", icon: "history", show: showActivity },
];

const SELECTED = "[role=tab][aria-selected=true]";

/** Every change is saved at once, so the dialog has nothing to confirm. */
export function settings(ctx: PageContext, initial: SettingsTab = "models"): HTMLDialogElement {
  // The assistant's window asks for them too. A second dialog wouldn't follow what is changed in the first.
  const open = document.querySelector<HTMLDialogElement>(".l-settings[open]");
  if (open) {
    const tab = open.querySelector<HTMLElement>(`[role=tab][data-id=${initial}]`);
    // What is being typed there is taken when its field is left.
    tab?.focus();
    tab?.click();
    return open;
  }
  let selected = Math.max(
    tabs.findIndex(({ key }) => key === initial),
    0,
  );
  const dialog = ctx.modal({
    title: "设置",
    body: html`
      <div class="s-tabs" role="tablist"></div>
      <div class="s-page" id="settings-panel" role="tabpanel"></div>`,
    cancelLabel: "",
  });
  dialog.classList.add("l-settings");
  const list = dialog.querySelector(".s-tabs") as HTMLElement;
  let page = dialog.querySelector(".s-page") as HTMLElement;

  const frame: SettingsFrame = {
    ctx,
    redraw: () => tabs[selected]?.show(page, ctx),
    focus: selector => dialog.querySelector<HTMLElement>(selector)?.focus(),
  };
  const select = (at: number) => {
    selected = (at + tabs.length) % tabs.length;
    fill(list, html`${tabs.map((tab, at) => tabButton(tab, at === selected))}`);
    // A field that was used on one tab has no place on another.
    const next = page.cloneNode() as HTMLElement;
    page.replaceWith(next);
    page = next;
    page.setAttribute("aria-labelledby", tabId(tabs[selected] as Tab));
    frame.redraw();
    frame.focus(SELECTED);
  };
  select(selected);

  runActs(ctx, dialog, {
    tab: key => select(tabs.findIndex(tab => tab.key === key)),
    ...modelActs(frame),
    ...dataActs(frame),
  });
  list.addEventListener("keydown", event => {
    const next = tabByKey(event.key, selected, tabs.length);
    if (next === undefined) return;
    event.preventDefault();
    select(next);
  });
  dialog.addEventListener("change", event => {
    const field = event.target as HTMLInputElement;
    keep(ctx.db.settings, field);
    if (field.dataset.route === "office") leaveLeadToSettings(ctx);
    // The save queue tells the user of a failure, and what was chosen holds all the same.
    ctx.save(ctx.db.settings).then(ctx.prefs, ctx.prefs);
  });
  return dialog;
}

const tabId = ({ key }: Tab): string => `settings-tab-${key}`;

const tabButton = (tab: Tab, isSelected: boolean) => html`
  <button type="button" role="tab" id="${tabId(tab)}" data-act="tab" data-id="${tab.key}" aria-controls="settings-panel"
    aria-selected="${isSelected}" tabindex="${isSelected ? 0 : -1}">${icon(tab.icon, 17)}<span>${tab.label}</span></button>`;

/** The office goes on with the model that it has led its tasks by. Whoever chooses another one here means that from now on. */
function leaveLeadToSettings({ db: { office }, save }: Pick<PageContext, "db" | "save">): void {
  const drafts = Object.values((office.drafts ?? {}) as Record<string, { master?: string }>);
  for (const choice of [office, ...drafts]) choice.master = "";
  save(office, "master", "drafts").catch(() => {});
}

/** Puts a changed field where its marks say. */
function keep(settings: Settings, field: HTMLInputElement): void {
  const { media, part, route, setting } = field.dataset;
  const value = field.value.trim();
  if (media) {
    const models = (settings.mediaModels ??= {});
    models[media as MediaModelKind] = { ...models[media as MediaModelKind], [part as string]: value };
  } else if (route) settings.routes[route] = value;
  else if (setting === "fontScale") settings.fontScale = Number(value);
  else if (setting) settings[setting] = field.type === "checkbox" ? field.checked : value;
}
