import { type ComponentType, createContext, Fragment, type ReactNode, use, useState } from "react";
import { useSession } from "../requests/session";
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
      <button type="button" className="wr-btn" onClick={retry}>
        {wording.retry}
      </button>
    </main>
  );
}

const KeptContext = createContext(new Map<string, unknown>());

/** What belongs to whoever reads: a page, a dialog. For somebody else it begins anew, and nothing of the old one is left. */
export function OfReader({ children }: { children: ReactNode }) {
  return <Reader key={useSession().user?.id ?? ""}>{children}</Reader>;
}

function Reader({ children }: { children: ReactNode }) {
  const [kept] = useState(() => new Map<string, unknown>());
  return <KeptContext value={kept}>{children}</KeptContext>;
}

/** A value that is there again when the same reader comes back to the page. Without a name, it goes with the page. */
export function useKept<Value>(name: string | undefined, create: () => Value): Value {
  const kept = use(KeptContext);
  const [value] = useState(() => {
    if (name === undefined) return create();
    if (!kept.has(name)) kept.set(name, create());
    return kept.get(name) as Value;
  });
  return value;
}
