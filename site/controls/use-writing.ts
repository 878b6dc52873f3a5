import { type RefObject, useEffect, useRef, useState } from "react";
import { isSameTree } from "../../contract/clone-tree";
import { useKept } from "./reader";
import { change, type Store, usePart } from "./store";
import { type Action, useAction } from "./use-action";

export interface Writing<Fields> {
  fields: Fields;
  /** What follows from what is written meanwhile comes as a function. */
  write(fields: Partial<Fields> | ((fields: Fields) => Partial<Fields>)): void;
  /** Sends what is written now, after what is on its way. */
  sending: Action;
  /** What is on its way, the oldest first. */
  sent: Fields[];
}

/**
 * What somebody writes and sends: a comment, a post, a message. It leaves the fields at once, so that one can write on, and
 * comes back before what has been written since when it couldn't be sent. Under a name of its own it waits for the reader
 * while they are on another page.
 */
export function useWriting<Fields extends Record<string, unknown>>(
  empty: Fields,
  send: (fields: Fields) => Promise<unknown>,
  keptAs?: string,
): Writing<Fields> {
  const store = useKept<Store<Fields>>(
    keptAs,
    () => ({ state: empty, listeners: new Set() }),
    ({ state }) => !isSameTree(state, empty),
  );
  const [way] = useState<Store<{ sent: Fields[] }>>(() => ({ state: { sent: [] }, listeners: new Set() }));
  const word = useComposedWord();
  const sending = useAction(async () => {
    let told: unknown;
    try {
      for (let [next] = way.state.sent; next; [next] = way.state.sent) {
        told = await send(next);
        change(way, { sent: way.state.sent.slice(1) });
      }
    } catch (error) {
      await word.current;
      const since = [...way.state.sent.slice(1), store.state];
      change(
        store,
        since.reduce((before, after) => joined(before, after, empty), way.state.sent[0] as Fields),
      );
      change(way, { sent: [] });
      throw error;
    }
    return told;
  });
  return {
    fields: usePart(store, state => state),
    write: changed => change(store, typeof changed === "function" ? changed(store.state) : changed),
    sending: {
      ...sending,
      async run() {
        // Pressed twice, the button has sent everything with the first press.
        if (way.state.sent.length > 0 && isSameTree(store.state, empty)) return;
        change(way, { sent: [...way.state.sent, store.state] });
        change(store, empty);
        await sending.run();
      },
    },
    sent: usePart(way, state => state.sent),
  };
}

function joined<Fields extends Record<string, unknown>>(sent: Fields, since: Fields, empty: Fields): Fields {
  const members = Object.keys(sent).map(name => {
    const [before, after] = [sent[name], since[name]];
    if (after === empty[name]) return [name, before];
    if (Array.isArray(before) && Array.isArray(after)) return [name, [...before, ...after]];
    return [name, typeof before === "string" && before ? `${before}\n${after}` : after];
  });
  return Object.fromEntries(members) as Fields;
}

/** Settles when the word is there that is being composed: text that comes into its field before would break it. */
function useComposedWord(): RefObject<Promise<void> | undefined> {
  const word = useRef<Promise<void>>(undefined);
  useEffect(() => {
    let settle = () => {};
    const begin = () => {
      settle();
      word.current = new Promise(done => (settle = done));
    };
    // Firefox tells the field of it only afterwards.
    const end = () => void setTimeout(settle);
    addEventListener("compositionstart", begin);
    addEventListener("compositionend", end);
    return () => {
      settle();
      removeEventListener("compositionstart", begin);
      removeEventListener("compositionend", end);
    };
  }, []);
  return word;
}
