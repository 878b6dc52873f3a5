import { useState } from "react";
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
 * comes back before what has been written since when it couldn't be sent.
 */
export function useWriting<Fields extends Record<string, unknown>>(
  empty: Fields,
  send: (fields: Fields) => Promise<unknown>,
): Writing<Fields> {
  const [fields, setFields] = useState(empty);
  const sending = useAction(async () => {
    setFields(empty);
    try {
      return await send(fields);
    } catch (error) {
      setFields(since => joined(fields, since, empty));
      throw error;
    }
  });
  return {
    fields,
    write: changed =>
      setFields(fields => ({ ...fields, ...(typeof changed === "function" ? changed(fields) : changed) })),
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
