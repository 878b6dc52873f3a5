import { type RefObject, useEffect, useRef, useState } from "react";
import type { GuestInvited, GuestList, GuestScenes, ScenesRead } from "../../contract/play";
import { type SceneList, type SceneOffer, showScenes } from "../../kit/scene-list";
import "../../kit/scene-list.css";
import { useAction } from "../controls/use-action";
import { useLoaded } from "../controls/use-loaded";
import { siteApi } from "../requests/site-api";

const PATH = "/conversations/invite";

/** Invites someone whom the reader has met in this conversation to keep writing to them. */
export function GuestInvitation({ conversation }: { conversation: string }) {
  const guests = useLoaded(() => siteApi.get<GuestList>(PATH, { conversation_id: conversation }), conversation, {
    shows: ({ id }) => id === conversation,
  });
  const people = guests.value?.people ?? [];
  const [wanted, setWanted] = useState("");
  const chosen = people.find(({ id }) => id === wanted) ?? people[0];
  const [offer, setOffer] = useState<SceneOffer>();
  const [isSearching, setSearching] = useState(false);
  const list = useRef<SceneList>(undefined);
  const asking = useAction(async () => {
    if (!chosen) return;
    const asked = { conversation_id: conversation, characterId: chosen.id };
    const scenes = await siteApi.get<GuestScenes>(`${PATH}/scenes`, asked);
    const find = (left: number, signal: AbortSignal) =>
      siteApi.post<ScenesRead>(`${PATH}/scenes`, { ...asked, left }, signal);
    setOffer({ ...scenes, name: chosen.name, find });
  });
  const inviting = useAction(async () => {
    const { name, existing } = await siteApi
      .post<GuestInvited>(PATH, {
        conversation_id: conversation,
        characterId: chosen?.id,
        anchor: guests.value?.anchor,
        scenes: list.current?.chosen(),
      })
      .catch(async error => {
        // The story may have moved on.
        await guests.reload();
        throw error;
      });
    setOffer(undefined);
    return `${name}${existing ? "已在vozi中。" : "已携带此刻的共同记忆进入vozi。"}`;
  });
  const step = offer ? inviting : asking;
  const message = inviting.notice || inviting.failure || asking.failure;

  return (
    <section className="l-guest-invite">
      <h3>从此存档邀请</h3>
      {guests.failure ? (
        <p role="alert">
          暂时无法读取可邀请角色。{guests.failure}
          <button type="button" className="wr-btn text" onClick={() => void guests.reload()}>
            重新读取角色
          </button>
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
              disabled={step.isBusy}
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
          <button
            type="button"
            className="wr-btn text"
            disabled={step.isBusy || (!!offer && isSearching)}
            onClick={() => void step.run()}
          >
            {inviting.isBusy ? "正在邀请…" : offer ? "建立羁绊" : "邀请进入vozi"}
          </button>
          {message && <p role="status">{message}</p>}
        </>
      )}
    </section>
  );
}

interface SharedScenesParts {
  offer: SceneOffer;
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
    return shown.stop;
  }, [offer, list, onSearch]);
  return <section ref={place} className="l-scenes" />;
}
