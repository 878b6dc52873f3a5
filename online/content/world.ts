import type { Book } from "../../contract/library";
import type { WorkConfig } from "../../contract/site-config";

/** A world that finds its readers by genre wears one of these as its first tag. */
export const genres = ["科幻", "历史", "治愈", "爱情", "悬疑", "武侠", "修仙", "奇幻"] as const;
export type Genre = (typeof genres)[number];

/**
 * A published world. Each is a small book that can be played: an opening, perhaps some scenes with choices, and beyond
 * them whatever the reader writes.
 *
 * - `id`: part of the world's address, a short text of letters, digits and "-" that never changes.
 * - `author`: the id of somebody in `people.ts`.
 * - `title` up to 30 characters; `summary` one sentence, two lines on a card. Without a summary a card says so itself.
 * - `description`: Markdown, or one HTML card, for the title page.
 * - `cover`: the address of a picture or video, such as "/assets/mist-harbor.webp". Without one a painted scene stands in.
 * - `opening` and the scenes' texts: paragraphs parted by a blank line. Choices are [label, id of the scene]. A scene
 *   without them goes on in the reader's own words, unless it is an `ending`. `meets` names people who appear there.
 * - `guide`: how a model is to write on, at least 20 characters; with a `workflow`, its last step says so instead.
 * - `lore`: what a model is told when a keyword falls.
 * - `book`: a whole book of the library, in place of all that.
 */
export interface WorldContent {
  id: string;
  title: string;
  /** Readers find the world under this title too. */
  formerTitle?: string;
  author: string;
  genre: Genre;
  /** Beside the genre. */
  tags?: string[];
  summary?: string;
  description?: string;
  cover?: string;
  isAnonymous?: boolean;
  /** Readers may make novels of what they played. */
  allowDerivatives?: boolean;
  /** Since it was published. */
  daysAgo: number;
  /** Before the start: in the last day, week and month, and ever. What is played later is added. */
  plays?: [day: number, week: number, month: number, ever: number];
  likes?: number;
  favourites?: number;
  /** Number of ratings, and their average from 2 to 10. */
  ratings?: [count: number, average: number];

  opening?: string;
  scenes?: SceneContent[];
  choices?: Choice[];
  people?: { name: string; description: string }[];
  suggestions?: string[];
  guide?: string;
  lore?: { name: string; keywords: string; content: string }[];
  /** Steps that a model takes before each reply; all but the last cost extra. */
  workflow?: { name: string; prompt: string }[];
  mods?: { name: string; content: string }[];
  /** Anything else of the studio's settings. */
  config?: WorkConfig;
  book?: Book;
}

export interface SceneContent {
  id: string;
  title: string;
  text: string;
  choices?: Choice[];
  meets?: string[];
  ending?: boolean;
}

type Choice = [label: string, scene: string];
