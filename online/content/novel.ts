/**
 * A novel of the library.
 *
 * - `id`: part of the address, a short text of letters, digits and "-" that never changes.
 * - `author`: the id of somebody in `people.ts`.
 * - `cover`: the address of a picture, such as "/assets/mist-harbor.webp". Without one a painted scene stands in.
 * - `chapters`: [title, text]; paragraphs are parted by a blank line.
 */
export interface NovelContent {
  id: string;
  author: string;
  title: string;
  summary: string;
  cover?: string;
  /** Chinese when absent. */
  language?: string;
  /** Others may adapt it. */
  allowDerivatives?: boolean;
  daysAgo: number;
  chapters: [title: string, text: string][];
}
