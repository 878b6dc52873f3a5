import { type ComponentType, createContext, Fragment, type ReactNode, use, useEffect, useState } from "react";
import { useLocation } from "react-router";
import { useHost } from "../requests/host";
import { useSession } from "../requests/session";
import { keepWords } from "./kept-words";
import { Button } from "./pieces";
import type { Store } from "./store";
import { WordingContext } from "./wording";

interface ReadyParts {
  children: ReactNode;
  /** Goes around what is said until then, such as `Translated`. */
  around?: ComponentType<{ children: ReactNode }>;
}

/** Draws nothing of a page before it is known who reads it. */
export function WhenReady({ children, around: Around = Fragment }: ReadyParts) {
  if (useSession().ready) return children;
  return (
    <Around>
      <Waiting />
    </Around>
  );
}

function Waiting() {
  const { failure, retry } = useSession();
  const wording = use(WordingContext);
  if (!failure) return <p className="loading">{wording.loading}</p>;
  return (
    <main className="wr-empty">
      <p role="alert">{wording.describe(new Error(failure))}</p>
      <Button onClick={retry}>{wording.retry}</Button>
    </main>
  );
}

type Visits = Map<string, unknown>;

interface Memory {
  /** Empty for a guest, and where there is only the one reader. */
  reader: string;
  kept: Map<string, unknown>;
  /** How they have left the pages of the history. */
  visits: Visits;
  /** Leaves what they have written to their next page. */
  leave: Set<() => void>;
}

const createMemory = (reader: string, visits: Visits): Memory => ({
  reader,
  kept: new Map(),
  visits,
  leave: new Set(),
});

const MemoryContext = createContext(createMemory("", new Map()));

/** What belongs to whoever reads: a page, a dialog. For somebody else it begins anew, and nothing of the old one is left. */
export function OfReader({ children }: { children: ReactNode }) {
  const id = useSession().user?.id ?? "";
  const [last, setLast] = useState({ id, visits: new Map() as Visits });
  // A guest who signs in goes on where they were.
  if (last.id !== id) setLast({ id, visits: last.id ? new Map() : last.visits });
  return (
    <Reader key={id} id={id} visits={last.visits}>
      {children}
    </Reader>
  );
}

function Reader({ id, visits, children }: Pick<Memory, "visits"> & { id: string; children: ReactNode }) {
  const [memory] = useState(() => createMemory(id, visits));
  useEffect(
    () => () => {
      for (const leave of memory.leave) leave();
    },
    [memory],
  );
  return <MemoryContext value={memory}>{children}</MemoryContext>;
}

/** A value that is there again when the same reader comes back to the page. Without a name, it goes with the page. */
export const useKept = <Value,>(name: string | undefined, create: () => Value): Value =>
  useOneOf(use(MemoryContext).kept, name, create);

/** How this visit to a page was left, for whoever comes back to it, and for a guest who signs in meanwhile. */
export const useLastVisit = <Visit,>(create: () => Visit): Visit =>
  useOneOf(use(MemoryContext).visits, useLocation().key, create);

function useOneOf<Value>(kept: Map<string, unknown>, name: string | undefined, create: () => Value): Value {
  const [value] = useState(() => {
    if (name === undefined) return create();
    if (!kept.has(name)) kept.set(name, create());
    return kept.get(name) as Value;
  });
  return value;
}

/**
 * Like `useKept`, for what somebody writes: it also outlasts the window, and whoever signs out finds it when they are back.
 * `wordsIn` gives what of it does, and nothing as long as nothing is written. No secret may be among it. It stands
 * outside the component: it is kept with the words, and would keep the page that it can see.
 */
export function useWords<State extends object>(
  name: string | undefined,
  empty: State,
  wordsIn: (state: State) => State | undefined,
): Store<State> {
  const { reader, leave } = use(MemoryContext);
  const { application } = useHost();
  return useKept(name, () => {
    const store: Store<State> = { state: empty, listeners: new Set() };
    if (name === undefined) return store;
    const words = keepWords(store, `${reader}:${name}`, wordsIn);
    leave.add(words.leave);
    // The next window may not find them.
    if (application?.isStory)
      addEventListener("beforeunload", event => {
        if (words.areNew()) event.preventDefault();
      });
    return store;
  });
}
