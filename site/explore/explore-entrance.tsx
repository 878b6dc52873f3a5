import { type RefObject, useEffect } from "react";
import { commandOf } from "../../kit/save-key";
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

function isSearchKey(event: KeyboardEvent): boolean {
  const command = commandOf(event);
  if (command) return command === "k";
  const isWriting = document.activeElement?.matches("input, textarea, select, [contenteditable]");
  return event.key === "/" && !event.altKey && !isWriting;
}
