import { type ComponentType, createContext, Fragment, type ReactNode, use, useEffect, useState } from "react";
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

interface Memory {
  /** Empty for a guest, and where there is only the one reader. */
  reader: string;
  kept: Map<string, unknown>;
  /** Leaves what they have written to their next page. */
  leave: Set<() => void>;
}

const createMemory = (reader: string): Memory => ({ reader, kept: new Map(), leave: new Set() });

const MemoryContext = createContext(createMemory(""));

/** What belongs to whoever reads: a page, a dialog. For somebody else it begins anew, and nothing of the old one is left. */
export function OfReader({ children }: { children: ReactNode }) {
  const { user } = useSession();
  return (
    <Reader key={user?.id ?? ""} id={user?.id ?? ""}>
      {children}
    </Reader>
  );
}

function Reader({ id, children }: { id: string; children: ReactNode }) {
  const [memory] = useState(() => createMemory(id));
  useEffect(
    () => () => {
      for (const leave of memory.leave) leave();
    },
    [memory],
  );
  return <MemoryContext value={memory}>{children}</MemoryContext>;
}

/** A value that is there again when the same reader comes back to the page. Without a name, it goes with the page. */
export function useKept<Value>(name: string | undefined, create: () => Value): Value {
  const { kept } = use(MemoryContext);
  const [value] = useState(() => {
    if (name === undefined) return create();
    if (!kept.has(name)) kept.set(name, create());
    return kept.get(name) as Value;
  });
  return value;
}

/**
 * The same for what somebody writes: it also outlasts the window, and whoever signs out finds it when they are back.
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
