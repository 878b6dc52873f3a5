import { useKept } from "./reader";
import { change, type Store, usePart } from "./store";
import { type Action, useAction } from "./use-action";

export interface Writing<Fields> {
  fields: Fields;
  /** What follows from what is written meanwhile comes as a function. */
  write(fields: Partial<Fields> | ((fields: Fields) => Partial<Fields>)): void;
  /** Sends what is written now. */
  sending: Action;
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
  const store = useKept<Store<Fields>>(keptAs, () => ({ state: empty, listeners: new Set() }));
  const sending = useAction(async () => {
    const sent = store.state;
    change(store, empty);
    try {
      return await send(sent);
    } catch (error) {
      change(store, joined(sent, store.state, empty));
      throw error;
    }
  });
  return {
    fields: usePart(store, state => state),
    write: changed => change(store, typeof changed === "function" ? changed(store.state) : changed),
    sending,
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
