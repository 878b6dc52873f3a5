import { type RefObject, useEffect, useRef, useState } from "react";
import type { GuestInvited, GuestList, ScenesRead, ScenesToTake } from "../../contract/play";
import { type SceneList, type SceneOffer, showScenes } from "../../kit/scene-list";
import { Button, TextButton } from "../controls/pieces";
import "../../kit/scene-list.css";
import { useAction } from "../controls/use-action";
import { useLoaded } from "../controls/use-loaded";
import { apiRequest, isOutdated, siteApi } from "../requests/site-api";

const PATH = "/conversations/invite";

/** Who is meant, and where the story stood. */
type Asked = { conversation_id: string; characterId: string; anchor: string };

interface GuestOffer extends SceneOffer, ScenesToTake {
  asked: Asked;
}

/** Invites someone whom the reader has met in this conversation to keep writing to them. */
export function GuestInvitation({ conversation }: { conversation: string }) {
  const guests = useLoaded(() => siteApi.get<GuestList>(PATH, { conversation_id: conversation }), conversation, {
    shows: ({ id }) => id === conversation,
  });
  const people = guests.value?.people ?? [];
  const [wanted, setWanted] = useState("");
  const chosen = people.find(({ id }) => id === wanted) ?? people[0];
  const [offer, setOffer] = useState<GuestOffer>();
  const [isSearching, setSearching] = useState(false);
  const list = useRef<SceneList>(undefined);
  const inviting = useAction(async () => {
    if (offer) return invite(offer.asked, { words_mark: offer.words_mark, scenes: list.current?.chosen() });
    if (!chosen || !guests.value) return undefined;
    const asked = { conversation_id: conversation, characterId: chosen.id, anchor: guests.value.anchor };
    const scenes = await siteApi.get<ScenesToTake>(`${PATH}/scenes`, asked);
    if (scenes.existing) return invite(asked);
    const find = (left: number, signal: AbortSignal) =>
      apiRequest<ScenesRead>(`${PATH}/scenes/shared`, { params: { ...asked, left }, signal });
    setOffer({ ...scenes, asked, find });
    return undefined;
  });
  const message = inviting.notice || inviting.failure;

  async function invite(asked: Asked, choice = {}): Promise<string> {
    const { name, existing } = await siteApi.post<GuestInvited>(PATH, { ...asked, ...choice }).catch(async error => {
      // The story has changed, and its scenes with it.
      if (isOutdated(error)) setOffer(undefined);
      await guests.reload();
      throw error;
    });
    setOffer(undefined);
    return `${name}${existing ? "已在vozi中。" : "已携带此刻的共同记忆进入vozi。"}`;
  }

  return (
    <section className="l-guest-invite">
      <h3>从此存档邀请</h3>
      {guests.failure ? (
        <p role="alert">
          暂时无法读取可邀请角色。{guests.failure}
          <TextButton onClick={() => void guests.reload()}>重新读取角色</TextButton>
        </p>
      ) : !guests.value ? (
        <p className="l-muted">正在读取角色…</p>
      ) : people.length === 0 ? (
        <p className="l-muted">与角色在剧情中实际相遇后，可在这里邀请对方。</p>
      ) : (
        <>
          <label>
            <span className="ui-hidden">已相遇的角色 </span>
            <select
              translate="no"
              value={chosen?.id}
              disabled={inviting.isBusy}
              onChange={event => {
                setWanted(event.target.value);
                setOffer(undefined);
                inviting.clear();
              }}
            >
              {people.map(({ id, name, chapter }) => (
                <option key={id} value={id}>
                  {name} · {chapter}
                </option>
              ))}
            </select>
          </label>
          {offer && <SharedScenes offer={offer} list={list} onSearch={setSearching} />}
          <Button
            className={offer ? "" : "text"}
            disabled={inviting.isBusy || (!!offer && isSearching)}
            onClick={() => void inviting.run()}
          >
            {inviting.isBusy ? "正在邀请…" : offer ? "建立羁绊" : "邀请进入vozi"}
          </Button>
          {message && <p role="status">{message}</p>}
        </>
      )}
    </section>
  );
}

interface SharedScenesParts {
  offer: GuestOffer;
  /** Receives what tells which are ticked. */
  list: RefObject<SceneList | undefined>;
  onSearch(isSearching: boolean): void;
}

/** What the guest is to remember. */
function SharedScenes({ offer, list, onSearch }: SharedScenesParts) {
  const place = useRef<HTMLElement>(null);
  useEffect(() => {
    if (!place.current) return undefined;
    const shown = showScenes(place.current, offer, onSearch);
    list.current = shown;
    // The button that has brought them is closed while a model searches.
    place.current.focus();
    return shown.stop;
  }, [offer, list, onSearch]);
  return <section ref={place} className="l-shared" tabIndex={-1} aria-label="共同记忆" />;
}
