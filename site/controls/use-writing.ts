import { type RefObject, useEffect, useRef, useState } from "react";
import { isSameTree } from "../../contract/clone-tree";
import { listen } from "../requests/listen";
import { pageReader } from "../requests/site-token";
import { useWords } from "./reader";
import { change, usePart } from "./store";
import { type Action, type Told, useAction } from "./use-action";

export interface Writing<Fields> {
  fields: Fields;
  /** What follows from what is written meanwhile comes as a function. */
  write(fields: Partial<Fields> | ((fields: Fields) => Partial<Fields>)): void;
  /** Sends what is written now, after what is on its way. */
  sending: Action;
  /** What is on its way, the oldest first. */
  sent: Sent<Fields>[];
}

interface Sent<Fields> {
  words: Fields;
  /** By which the service knows what it has done before. */
  request_id: string;
}

/** What is written, and what is on its way: that comes back too, should the page end before it is there. */
interface Written<Fields> extends Pick<Writing<Fields>, "fields" | "sent"> {
  /** It has come back, and may have arrived all the same. Sent again as it was, it keeps its id. */
  lost?: Sent<Fields>;
}

/**
 * What somebody writes and sends: a comment, a post, a message. It leaves the fields at once, so that one can write on, and
 * comes back before what has been written since when it couldn't be sent. Under a name of its own it waits for the reader
 * while they are elsewhere. Fields that aren't in `empty` stay as they are when the others are sent. For what stands beside
 * other actions see `useTold`.
 */
export function useWriting<Fields extends Record<string, unknown>>(
  empty: Fields,
  send: (fields: Fields & Pick<Sent<Fields>, "request_id">) => Promise<unknown>,
  keptAs?: string,
  told?: Told,
): Writing<Fields> {
  const store = useWords<Written<Fields>>(keptAs, { fields: empty, sent: [] }, wordsBeside(empty));
  /** What this page sends. Another visit to it may still be sending, too. */
  const [way] = useState<Sent<Fields>[]>([]);
  const word = useComposedWord();
  const write: Writing<Fields>["write"] = changed => {
    const { fields: before, lost } = store.state;
    const fields = { ...before, ...(typeof changed === "function" ? changed(before) : changed) };
    // Whoever empties the fields, and writes the same once more, means it anew.
    change(store, { fields, lost: isEmpty(fields, empty) ? undefined : lost });
  };
  const others = (sent: Sent<Fields>[]) => store.state.sent.filter(one => !sent.includes(one));
  const sending = useAction(async () => {
    const reader = pageReader();
    let notice: unknown;
    try {
      // What still waits when somebody else signs in is no word of theirs.
      for (let [next] = way; next && reader === pageReader(); [next] = way) {
        notice = await send({ ...next.words, request_id: next.request_id });
        way.shift();
        change(store, { sent: others([next]) });
      }
    } catch (error) {
      await word.current;
      const sent = way.splice(0);
      change(store, { fields: withSent({ ...store.state, sent }, empty), sent: others(sent), lost: sent[0] });
      throw error;
    }
    return notice;
  }, told);
  return {
    fields: usePart(store, state => state.fields),
    write,
    sending: {
      ...sending,
      async run() {
        const { fields, sent, lost } = store.state;
        // Pressed twice, the button has sent everything with the first press.
        if (way.length > 0 && isEmpty(fields, empty)) return;
        const isAgain = lost && isSameTree(lost.words, fields);
        const next = isAgain ? lost : { words: fields, request_id: crypto.randomUUID() };
        way.push(next);
        change(store, { fields: { ...fields, ...empty }, sent: [...sent, next], lost: undefined });
        await sending.run();
      },
    },
    sent: usePart(store, state => state.sent),
  };
}

const wordsBeside =
  <Fields extends Record<string, unknown>>(empty: Fields) =>
  (state: Written<Fields>): Written<Fields> | undefined => {
    const fields = withSent(state, empty);
    return isEmpty(fields, empty) ? undefined : { fields, sent: [], lost: state.sent[0] ?? state.lost };
  };

const isEmpty = <Fields extends object>(fields: Fields, empty: Fields): boolean =>
  isSameTree(fields, { ...fields, ...empty });

const withSent = <Fields extends Record<string, unknown>>({ fields, sent }: Written<Fields>, empty: Fields): Fields =>
  [...sent.map(({ words }) => words), fields].reduce((before, after) => joined(before, after, empty));

function joined<Fields extends Record<string, unknown>>(sent: Fields, since: Fields, empty: Fields): Fields {
  const members = Object.keys({ ...sent, ...since }).map(name => {
    const [before, after] = [sent[name], since[name]];
    if (after === empty[name]) return [name, before];
    if (Array.isArray(before) && Array.isArray(after)) return [name, [...before, ...after]];
    // What was meant to bear no name still is, whatever has been chosen since.
    return [
      name,
      name in empty && typeof before === "string" && before ? `${before}\n${after}` : before === true || after,
    ];
  });
  return Object.fromEntries(members) as Fields;
}

/** Settles when the word is there that is being composed: text that comes into its field before would break it. */
export function useComposedWord(): RefObject<Promise<void> | undefined> {
  const word = useRef<Promise<void>>(undefined);
  useEffect(() => {
    let settle = () => {};
    const begin = () => {
      settle();
      word.current = new Promise(done => (settle = done));
    };
    // Firefox tells the field of it only afterwards.
    const end = () => void setTimeout(settle);
    const leave = listen({ compositionstart: begin, compositionend: end });
    return () => {
      settle();
      leave();
    };
  }, []);
  return word;
}
