import { type ComponentType, createContext, Fragment, type ReactNode, use, useEffect, useState } from "react";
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

interface Kept {
  value: unknown;
  isUnsaved?(): boolean;
}

const KeptContext = createContext(new Map<string, Kept>());

const SIGN_OUT = "l-signout";

/** Whether anything is kept that would be gone once the reader has signed out. */
export const isAnythingUnsaved = (): boolean => !dispatchEvent(new Event(SIGN_OUT, { cancelable: true }));

/** What belongs to whoever reads: a page, a dialog. For somebody else it begins anew, and nothing of the old one is left. */
export function OfReader({ children }: { children: ReactNode }) {
  return <Reader key={useSession().user?.id ?? ""}>{children}</Reader>;
}

/** The same where there is only the one reader. */
export function Reader({ children }: { children: ReactNode }) {
  const [kept] = useState(() => new Map<string, Kept>());
  useEffect(() => {
    const object = (event: Event) => {
      if ([...kept.values()].some(one => one.isUnsaved?.())) event.preventDefault();
    };
    const moments = ["beforeunload", SIGN_OUT];
    for (const moment of moments) addEventListener(moment, object);
    return () => {
      for (const moment of moments) removeEventListener(moment, object);
    };
  }, [kept]);
  return <KeptContext value={kept}>{children}</KeptContext>;
}

/**
 * A value that is there again when the same reader comes back to the page. Without a name, it goes with the page. As long as
 * it is unsaved, the window asks before it goes, whatever page is open by then.
 */
export function useKept<Value>(
  name: string | undefined,
  create: () => Value,
  isUnsaved?: (value: Value) => boolean,
): Value {
  const kept = use(KeptContext);
  const [value] = useState(() => {
    const known = name !== undefined && kept.get(name);
    if (known) return known.value as Value;
    const value = create();
    if (name !== undefined) kept.set(name, { value, isUnsaved: () => !!isUnsaved?.(value) });
    return value;
  });
  return value;
}
