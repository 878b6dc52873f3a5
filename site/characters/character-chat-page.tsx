import { useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { useSearchParams } from "react-router";
import type { SiteCharacter } from "../../contract/online";
import { useLoaded } from "../controls/use-loaded";
import { useSession } from "../requests/session";
import { siteApi } from "../requests/site-api";
import { CharacterChat } from "./character-chat";
import { CharacterGallery } from "./character-gallery";
import { beginTalk, lastCharacter, type Talk } from "./talk";
import "./characters.css";

/** Talking with a character, at "/xiyu". */
export function CharacterChatPage() {
  const [query] = useSearchParams();
  return <Characters key={`${query}`} wanted={query.get("character")} conversation={query.get("conversation") ?? ""} />;
}

interface PageParts {
  /** Whom the page's address names. Then nobody else opens by itself. */
  wanted: string | null;
  conversation: string;
}

function Characters({ wanted, conversation }: PageParts) {
  const { user } = useSession();
  const characters = useLoaded(() => siteApi.list<SiteCharacter>("/characters"), "characters");
  const [talk, setTalk] = useState<Talk | null>(null);
  /** It belongs to the first character alone. */
  const first = useRef(conversation);

  function chooseCharacter(character: SiteCharacter): void {
    setTalk(beginTalk(character, !user, first.current));
    first.current = "";
  }
  const isHere = characters.value !== undefined;
  const goOn = useEffectEvent(() => {
    const last = characters.value?.find(({ id }) => id === (wanted ?? lastCharacter()));
    if (last && user && !talk) chooseCharacter(last);
  });
  // Before the first picture, or those whom one could choose would show for a moment.
  useLayoutEffect(() => {
    if (isHere) goOn();
  }, [isHere]);

  if (!talk) return <CharacterGallery characters={characters} onChoose={chooseCharacter} />;
  return <CharacterChat talk={talk} characters={characters.value ?? []} onChoose={chooseCharacter} />;
}
