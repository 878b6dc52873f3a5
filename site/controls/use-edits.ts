import { useWords } from "./reader";
import { change, usePart } from "./store";

export interface Edits<Fields> {
  /** The newest record, with what the reader has written over it. */
  fields: Fields;
  /** What differs from the record, and nothing else. */
  changed: Partial<Fields>;
  isChanged: boolean;
  /** The record on which the changes rest: as it was before the first of them, or what has been saved since. */
  before: Fields;
  edit(fields: Partial<Fields>): void;
  /**
   * These have been saved. What has been written since stays, and rests on them, since the record will say the same. In a form
   * for something new the record stays as it is, and is named.
   */
  drop(saved: Partial<Fields>, record?: Partial<Fields>): void;
}

/**
 * What a reader changes in a record before they save it. The record may be read anew meanwhile, as often as it likes: no
 * answer takes away what was written. What nobody has touched follows it, and so does what was typed back to how it was.
 */
export function useEdits<Fields extends object>(record: Fields, keptAs?: string): Edits<Fields> {
  const store = useWords<State<Fields>>(keptAs, nothing, wordsIn);
  const state = usePart(store, state => state);
  const changed = changesOf(state, record);
  const isChanged = !isEmpty(changed);
  return {
    fields: { ...record, ...changed },
    changed,
    isChanged,
    before: isChanged ? { ...record, ...store.state.before } : record,
    edit(fields) {
      const changed = changesOf(store.state, record);
      const { written, before } = isEmpty(changed) ? nothing : store.state;
      const touched = Object.entries(record).filter(([name]) => name in fields && !(name in changed));
      change(store, {
        written: { ...written, ...fields },
        before: { ...record, ...before, ...Object.fromEntries(touched) },
      });
    },
    drop(saved, record = saved) {
      // What was typed back to how it was goes too: others may have saved something else since.
      const typedBack = differing(state.written, changed);
      change(store, { written: differing(differing(store.state.written, typedBack), saved), before: record });
    },
  };
}

interface State<Fields> {
  written: Partial<Fields>;
  /** A member that isn't here rests on the record as it is now. */
  before: Partial<Fields>;
}

const nothing = { written: {}, before: {} };

function wordsIn<Fields>(state: State<Fields>): State<Fields> | undefined {
  // A tick that wasn't saved is no words, and would seem to hold another day.
  const isTick = (value: unknown) => typeof value === "boolean";
  return Object.values(differing(state.written, state.before)).every(isTick) ? undefined : state;
}

const changesOf = <Fields>({ written, before }: State<Fields>, record: Fields): Partial<Fields> =>
  differing(differing(written, before), record);

const differing = <Fields>(written: Partial<Fields>, others: Partial<Fields>): Partial<Fields> => {
  const differs = ([name, value]: [string, unknown]) => !Object.is(value, others[name as keyof Fields]);
  return Object.fromEntries(Object.entries(written).filter(differs)) as Partial<Fields>;
};

const isEmpty = (fields: object): boolean => Object.keys(fields).length === 0;
