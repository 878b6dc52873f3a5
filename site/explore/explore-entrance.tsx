import { type RefObject, useEffect } from "react";
import { listen } from "../requests/listen";
import { RealmExplorer, type RealmParts } from "./realm-explorer";

/** The first thing one sees: the map of worlds. While it is there, two keys lead to the search above it. */
export function ExploreEntrance({ search, ...map }: RealmParts & { search: RefObject<HTMLInputElement | null> }) {
  useEffect(() => {
    const heed = (event: KeyboardEvent) => {
      if (document.querySelector("dialog[open], .mobile-open") || !isSearchKey(event)) return;
      event.preventDefault();
      search.current?.focus();
      search.current?.select();
    };
    return listen({ keydown: heed });
  }, [search]);
  return <RealmExplorer {...map} />;
}

function isSearchKey({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  if (ctrlKey || metaKey) return key.toLowerCase() === "k";
  const isWriting = document.activeElement?.matches("input, textarea, select, [contenteditable]");
  return key === "/" && !altKey && !isWriting;
}
