import { isSameTree } from "../../contract/clone-tree";
import { maxBody } from "../../contract/guest";
import { isRecord, textOf } from "../../contract/loose-values";
import type { CatalogueWork, NewWork, WorkChange } from "../../contract/studio";
import { FORMAT } from "../../story/package-world";
import { change, type Store } from "../controls/store";
import { createPlace, type Place } from "../controls/use-place";
import { describeRequestError, siteApi } from "../requests/site-api";
import { readJson, settingsIn } from "./work-files";

/** The author's works and what of them is shown. It outlasts the page: whoever comes back from a work finds it so. */
export interface Catalogue extends Store<CatalogueState> {
  /** Number of the newest request for the list; the answers to older ones are dropped. */
  asked: number;
  place: Place;
}

interface CatalogueState {
  works: CatalogueWork[];
  /** The works are known; before that there only seem to be none. */
  isLoaded: boolean;
  /** Why the works couldn't be read the last time. */
  failure: string;
  view: CatalogueView;
  /** A work is being made. There is one at a time, also where its author has been elsewhere meanwhile. */
  isMaking: boolean;
  /** Settings of another work that the author pastes to begin with. */
  pasted: { isOpen: boolean; text: string };
}

export interface CatalogueView {
  scope: keyof typeof scopes;
  search: string;
  /** Empty for all. */
  collection: string;
  /** How many works are shown at most. */
  limit: number;
}

export const scopes = {
  all: { label: "全部", holds: () => true },
  shelf: { label: "书架作品", holds: work => !work.char_card && work.on_shelf },
  drafts: { label: "草稿", holds: work => !work.char_card && work.status === "draft" },
  characters: { label: "角色卡", holds: work => !!work.char_card },
} satisfies Record<string, { label: string; holds(work: CatalogueWork): boolean }>;

export const PAGE_SIZE = 24;

const nothingPasted = { isOpen: false, text: "" };

export const createCatalogue = (): Catalogue => ({
  listeners: new Set(),
  asked: 0,
  place: createPlace(),
  state: {
    works: [],
    isLoaded: false,
    failure: "",
    isMaking: false,
    pasted: nothingPasted,
    view: { scope: "all", search: "", collection: "", limit: PAGE_SIZE },
  },
});

/** Another choice is shown from its beginning. */
export function changeView(catalogue: Catalogue, fields: Partial<CatalogueView>): void {
  change(catalogue, { view: { ...catalogue.state.view, limit: PAGE_SIZE, ...fields } });
}

/** What the view asks for, in the order of the works. A collection that no work is in any more leaves nothing out. */
export function lookUp({ works, view }: CatalogueState) {
  const collections = [...new Set(works.map(work => work.collection).filter(Boolean))];
  const collection = collections.includes(view.collection) ? view.collection : "";
  const word = view.search.trim().toLocaleLowerCase();
  const found = works.filter(
    work =>
      scopes[view.scope].holds(work) &&
      (!collection || work.collection === collection) &&
      [work.name, work.shelf_title, work.author, ...work.tags.map(tag => tag.name)].some(text =>
        text.toLocaleLowerCase().includes(word),
      ),
  );
  return { found, collections, collection, isNarrowed: word !== "" || collection !== "" };
}

export async function refreshWorks(catalogue: Catalogue): Promise<void> {
  const request = ++catalogue.asked;
  const answer: Partial<CatalogueState> = await siteApi.get<{ apps: CatalogueWork[] }>("/my/apps").then(
    ({ apps }) => ({ works: apps, isLoaded: true, failure: "" }),
    error => ({ failure: describeRequestError(error) }),
  );
  const isNews = !isSameTree({ ...catalogue.state, ...answer }, catalogue.state);
  if (request === catalogue.asked && isNews) change(catalogue, answer);
}

/** Gives the new work's id. */
export async function createStudioWork(mode: "chat" | "advanced", isCard: boolean): Promise<string> {
  const work: NewWork = {
    name: isCard ? "未命名角色卡" : "未命名作品",
    mode,
    char_card: isCard,
    char_avatar: isCard ? "🎭" : "",
  };
  return (await siteApi.post<{ id: string }>("/my/apps", work)).id;
}

/** Makes a work of what was exported from another one, and gives its id. */
export async function importStudioConfig(text: string): Promise<string> {
  if (new Blob([text]).size > maxBody) throw new Error("这份配置超过 44 MiB，无法导入。");
  const source = readJson(text);
  if (!isRecord(source)) throw new Error("请输入作品配置对象");
  if (source.format === FORMAT)
    return (await siteApi.post<{ id: string }>("/my/apps", { world_package: text } satisfies NewWork)).id;
  const config = settingsIn(source);
  if (source.cover !== undefined && typeof source.cover !== "string") throw new Error("封面地址有误。");

  const char_card = source.char_card === true || source.char_card === 1;
  const { char_name, char_avatar, initial_memory } = source;
  if (char_card && char_avatar) config.char_avatar = textOf(char_avatar);
  const { id } = await siteApi.post<{ id: string }>("/my/apps", {
    name: textOf(source.name) || (char_card ? "导入的角色卡" : "导入的作品"),
    mode: source.mode === "advanced" ? "advanced" : "chat",
    char_card,
    ...(char_card && { char_name: textOf(char_name), initial_memory: textOf(initial_memory) }),
  } satisfies NewWork);
  const { name, summary, description, cover, lang, tags = [], tip_goal } = source as WorkChange;
  const work: WorkChange = { name, summary, description, cover, lang, tags, tip_goal, char_card, config };
  try {
    await siteApi.put(`/my/apps/${id}`, work);
  } catch (error) {
    // The service may refuse what the page has let pass, and an empty work would stay behind.
    await siteApi.del(`/my/apps/${id}`, {}).catch(() => {});
    throw error;
  }
  return id;
}

/** The same for what its author has given on the page. What else has been pasted there waits. */
export async function takeConfig(catalogue: Catalogue, text: string): Promise<string> {
  const id = await importStudioConfig(text);
  const { pasted } = catalogue.state;
  if (!pasted.text || pasted.text === text) change(catalogue, { pasted: nothingPasted });
  return id;
}
