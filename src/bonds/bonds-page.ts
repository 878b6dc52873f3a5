import { keptBeside } from "../../contract/kept-beside";
import type { Bond, Library, Save } from "../../contract/library";
import type { PageContext } from "../../kit/page-context";
import { stamp } from "../../story/world-engine";

export type BondTab = "chat" | "memory" | "profile";

/** What the bonds page shows, for as long as the window's page lives. */
export interface BondsPage {
  /** Id of the bond on show. */
  activeId: string;
  tab: BondTab;
  /** The list shows those who have been put aside. */
  archived: boolean;
  cards: CardShelf;
  /** Draws the page again; absent until it has been drawn. */
  redraw?(): void;
  /** Sees to the letters that bonds write by themselves. */
  post?: Post;
}

export interface Post {
  /** Of the page that was drawn last. */
  ctx: PageContext;
  isWriting: boolean;
}

/** The library of character cards, which takes the page's place while it is open. */
export interface CardShelf {
  open: boolean;
  /** The card's playthrough that is being read. */
  saveId: string;
  query: string;
}

export const pageOf = keptBeside(
  (_db: Library): BondsPage => ({
    activeId: "",
    tab: "chat",
    archived: false,
    cards: { open: false, saveId: "", query: "" },
  }),
);

/** What goes on with somebody, whether or not the page shows them. */
export interface BondWork {
  /** Each person answers one letter at a time, whichever window asks. */
  reply?: Reply;
  /** Something is being dictated to them: says that it is at its end. */
  dictation?: AbortController;
  /** Why a letter wasn't answered, and the last one that stood there then. */
  failure?: { letterId?: string; sentence: string };
  /** How the last reply in the assistant's window came to its end too early. */
  notice?: string;
  /** The newest letter that has been in sight, by its id. */
  seen?: string;
  /** Where the list of what the two share was left. */
  memoryScroll?: number;
  /** Their figure is being ordered, by whichever dialog. */
  order?: Promise<string>;
  /** The last portrait that was painted and not taken yet. */
  portrait?: string;
}

/** A reply that is being written. */
export interface Reply {
  abort: AbortController;
  /** What has come of it. */
  text: string;
  /** It answers the assistant's window, and on the page the next letter can be written meanwhile. */
  isElsewhere?: boolean;
}

export const workOf = keptBeside((_bond: Bond): BondWork => ({}));

export const isShown = (db: Library, bond: Bond): boolean => {
  const { activeId, cards } = pageOf(db);
  return activeId === bond.id && !cards.open;
};

/** Draws the page again when it shows this bond; what happened to others waits until they are shown. */
export function showChange(db: Library, bond: Bond): void {
  if (isShown(db, bond)) pageOf(db).redraw?.();
}

/** Changes a bond as the writes before have left it, moves it up its list, and draws the page again. */
export async function changeBond(
  { db, writes }: Pick<PageContext, "db" | "writes">,
  bond: Bond,
  change: (bond: Bond) => Partial<Bond>,
): Promise<void> {
  await writes.change(bond, () => ({ ...change(bond), updatedAt: stamp() }));
  pageOf(db).redraw?.();
}

/** Whoever has opened somebody's chat writes next, once the dialog is gone that led there. */
export function writeNext(): void {
  const write = () => document.querySelector<HTMLElement>(".bd-compose textarea")?.focus({ preventScroll: true });
  const dialog = document.querySelector("dialog[open]");
  if (dialog) dialog.addEventListener("close", write, { once: true });
  else write();
}

/** The saves whose people can be asked. */
export const livingSaves = (db: Library): Save[] =>
  db.saves.filter(save => save.book && save.turns.length > 0 && !save.replicaDeleted);

export const sourceSave = (db: Library, bond: Bond): Save | undefined =>
  livingSaves(db).find(({ id }) => id === bond.saveId);
