import { type RefObject, useEffect } from "react";
import { RealmExplorer, type RealmParts } from "./realm-explorer";

/** The first thing one sees: the map of worlds. While it is there, two keys lead to the search above it. */
export function ExploreEntrance({ search, ...map }: RealmParts & { search: RefObject<HTMLInputElement | null> }) {
  useEffect(() => {
    const listen = (event: KeyboardEvent) => {
      if (document.querySelector("dialog[open], .mobile-open") || !isSearchKey(event)) return;
      event.preventDefault();
      search.current?.focus();
      search.current?.select();
    };
    addEventListener("keydown", listen);
    return () => removeEventListener("keydown", listen);
  }, [search]);
  return <RealmExplorer {...map} />;
}

function isSearchKey({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  if (ctrlKey || metaKey) return key.toLowerCase() === "k";
  const isWriting = document.activeElement?.matches("input, textarea, select, [contenteditable]");
  return key === "/" && !altKey && !isWriting;
}
