import { type ReactNode, useEffect, useState, useSyncExternalStore } from "react";
import { realmContext } from "../controls/realm-context";
import { savesData } from "../requests/data-saver";
import { listen } from "../requests/listen";
import { readSessionValue, writeSessionValue } from "../requests/page-memory";
import { CosmosBackdrop } from "./cosmos-backdrop";

const CHOICE = "ltxy-cosmos-motion-v1";

/** The sky behind the site. It moves as long as the reader wants that, and nothing speaks against it. */
export function CosmosSurface({ children }: { children: ReactNode }) {
  const [wanted, setWanted] = useState(() => readSessionValue(CHOICE) !== "off" && !savesData());
  const isAwake = useSyncExternalStore(onVisibility, () => !document.hidden);
  const reduced = useSyncExternalStore(onLessMotion, () => lessMotion().matches);
  /** The play page shows a world's own background. */
  const author = useSignal("ltxy-world-theme", "author", false);
  /** Somebody works at the production desk. */
  const isBusy = useSignal("ltxy-production-focus", "focus", !!document.querySelector(".lpb-desk"));
  const active = wanted && isAwake && !reduced && !author && !isBusy;

  function toggle(): void {
    writeSessionValue(CHOICE, wanted ? "off" : "on");
    setWanted(!wanted);
  }

  return (
    <realmContext.Provider value={{ wanted, active, reduced, author, toggle }}>
      <div className="l-cosmos-surface" data-author-theme={author} data-motion={active ? "on" : "off"}>
        <CosmosBackdrop active={active} author={author} />
        <div className="l-cosmos-content">{children}</div>
      </div>
    </realmContext.Provider>
  );
}

const onVisibility = (listener: () => void) => listen({ visibilitychange: listener }, document);

const lessMotion = () => matchMedia("(prefers-reduced-motion: reduce)");

const onLessMotion = (listener: () => void) => listen({ change: listener }, lessMotion());

/** What a page says in an event of this name. */
function useSignal(name: string, member: string, initially: boolean): boolean {
  const [isOn, setOn] = useState(initially);
  useEffect(() => {
    const heed = (event: Event) =>
      setOn((event as CustomEvent<Record<string, unknown> | null>).detail?.[member] === true);
    return listen({ [name]: heed });
  }, [name, member]);
  return isOn;
}
