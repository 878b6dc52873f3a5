import { useSyncExternalStore } from "react";

/** What a page shows and changes from many places. Each component follows only the part that it shows. */
export interface Store<State> {
  state: State;
  readonly listeners: Set<() => void>;
}

export function change<State>(store: Store<State>, fields: Partial<State>): void {
  store.state = { ...store.state, ...fields };
  for (const listener of store.listeners) listener();
}

/** The part must be a value that stands in the state, or a text, number or yes-or-no made of it. */
export function usePart<State, Part>(store: Store<State>, pick: (state: State) => Part): Part {
  return useSyncExternalStore(
    listener => {
      store.listeners.add(listener);
      return () => store.listeners.delete(listener);
    },
    () => pick(store.state),
  );
}
