import { browserStore } from "./browser-store";
import { markNames, recall, remember } from "./page-memory";

/**
 * What somebody is writing. The browser's database has it at once, while `page-memory` reaches the disk after seconds or
 * minutes, and a browser that is killed has forgotten it. Changes come about in the order in which they are asked for.
 */
const marks = browserStore("ltxy-marks", "marks");

export const keepMark = (name: string, mark: object): void => void marks("readwrite", store => store.put(mark, name));

export function dropMark(name: string): void {
  remember(name, null);
  void marks("readwrite", store => store.delete(name));
}

/** Earlier versions left a text in `page-memory`. */
export const readMark = async <Mark extends object>(name: string): Promise<Mark | string | undefined> =>
  recall(name) || marks<Mark>("readonly", store => store.get(name));

/** Of everything that the browser keeps in either place. */
export const allMarks = async (): Promise<string[]> => [
  ...((await marks("readonly", store => store.getAllKeys())) ?? []).map(String),
  ...markNames(),
];
