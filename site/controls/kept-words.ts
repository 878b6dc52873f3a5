import { holdName, onceLeft } from "../requests/hold-name";
import { allMarks, dropMark, keepMark, readMark } from "../requests/lasting-marks";
import { readSessionValue, writeSessionValue } from "../requests/page-memory";
import { change, type Store } from "./store";

const PREFIX = "ltxy-words:";

/** The tab in which they stood may be coming back, too, such as when their reader has signed in again, and comes first. */
const OWN_TAB_MS = 500;

interface KeptWords {
  /** Whether anything has been written since the page began, beside what came back. */
  areNew(): boolean;
  /** Leaves them to the next page. */
  leave(): void;
}

/**
 * Notes what somebody writes, should its page end before it is sent. `wordsIn` gives what is to come back, and nothing once it
 * is sent or emptied.
 *
 * Each page notes what is written there. What one has left that is gone comes back where nothing has been written yet, and
 * is noted from there on; if there is more of it, the rest waits for the next page.
 */
export function keepWords<State extends object>(
  store: Store<State>,
  name: string,
  wordsIn: (state: State) => State | undefined,
): KeptWords {
  const key = `${PREFIX}${name}|`;
  const untouched = store.state;
  let found = untouched;
  let mark = "";
  /** For as long as there are words. */
  let held: Promise<(() => void) | null> | undefined;
  let isOver = false;

  function hold(name = key + crypto.randomUUID(), free: typeof held = holdName(name)): void {
    mark = name;
    held = free;
    writeSessionValue(key, name);
  }

  const letGo = () => void held?.then(free => free?.());

  store.listeners.add(() => {
    const words = wordsIn(store.state);
    if (words) {
      // Before another page can see the mark.
      if (!held) hold();
      keepMark(mark, words);
    } else if (held) {
      // First, or whoever waits for the name would find what was sent.
      dropMark(mark);
      letGo();
      held = undefined;
    }
  });

  async function take(left: string): Promise<void> {
    const free = await holdName(left, onceLeft());
    const words = free && (await readMark<State>(left));
    if (words && typeof words === "object" && store.state === untouched && !isOver) {
      hold(left, Promise.resolve(free));
      change(store, words);
      found = store.state;
    } else free?.();
  }

  void allMarks().then(async marks => {
    const left = marks.filter(one => one.startsWith(key));
    // First what stood in this very tab.
    const own = left.find(one => one === readSessionValue(key));
    if (own) await take(own);
    setTimeout(() => {
      for (const one of left) if (one !== own) void take(one);
    }, OWN_TAB_MS);
  });
  return {
    areNew: () => store.state !== found && !!wordsIn(store.state),
    leave() {
      isOver = true;
      letGo();
    },
  };
}

/** When what they are about is gone. The text stands in their names behind whose they are. */
export async function dropWords(about: string): Promise<void> {
  for (const mark of await allMarks()) if (mark.startsWith(PREFIX) && mark.includes(`:${about}`)) dropMark(mark);
}
