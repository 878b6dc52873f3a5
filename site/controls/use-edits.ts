import { useKept } from "./reader";
import { change, type Store, usePart } from "./store";

export interface Edits<Fields> {
  /** The newest record, with what the reader has written over it. */
  fields: Fields;
  /** What differs from the record, and nothing else. */
  changed: Partial<Fields>;
  edit(fields: Partial<Fields>): void;
  /** These have been saved. What has been written since stays. */
  drop(saved: Partial<Fields>): void;
}

/**
 * What a reader changes in a record before they save it. The record may be read anew meanwhile, as often as it likes: no
 * answer takes away what was written, and members that nobody has touched follow it.
 */
export function useEdits<Fields extends object>(record: Fields, keptAs?: string): Edits<Fields> {
  const store = useKept(keptAs, createEdits<Fields>);
  const written = usePart(store, state => state.written);
  const differs = ([name, value]: [string, unknown]) => !Object.is(value, record[name as keyof Fields]);
  return {
    fields: { ...record, ...written },
    changed: Object.fromEntries(Object.entries(written).filter(differs)) as Partial<Fields>,
    edit: fields => change(store, { written: { ...store.state.written, ...fields } }),
    drop(saved) {
      const left = Object.entries(store.state.written).filter(([name, value]) => value !== saved[name as keyof Fields]);
      change(store, { written: Object.fromEntries(left) as Partial<Fields> });
    },
  };
}

const createEdits = <Fields>(): Store<{ written: Partial<Fields> }> => ({
  state: { written: {} },
  listeners: new Set(),
});
