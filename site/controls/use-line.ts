import { useKept } from "./reader";
import { change, type Store, usePart } from "./store";

export interface Line {
  text: string;
  write(text: string): void;
  /** Once this text has been used. What has been written since stays. */
  clear(): void;
}

/** A line that somebody types before they press its button. It waits for them while they are elsewhere. */
export function useLine(keptAs: string): Line {
  const store = useKept(keptAs, (): Store<{ text: string }> => ({ state: { text: "" }, listeners: new Set() }));
  const text = usePart(store, state => state.text);
  const write = (text: string) => change(store, { text });
  return { text, write, clear: () => store.state.text === text && write("") };
}
