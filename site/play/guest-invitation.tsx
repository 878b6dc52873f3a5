import { useState } from "react";
import type { GuestInvited, GuestList } from "../../contract/play";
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
  const chosen = (people.find(({ id }) => id === wanted) ?? people[0])?.id ?? "";
  const inviting = useAction(async () => {
    const { name, existing } = await siteApi
      .post<GuestInvited>(PATH, { conversation_id: conversation, characterId: chosen, anchor: guests.value?.anchor })
      .catch(async error => {
        // The story may have moved on.
        await guests.reload();
        throw error;
      });
    return `${name}${existing ? "已在vozi中。" : "已携带此刻的共同记忆进入vozi。"}`;
  });
  const message = inviting.notice || inviting.failure;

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
              value={chosen}
              disabled={inviting.isBusy}
              onChange={event => {
                setWanted(event.target.value);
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
          <button
            type="button"
            className="wr-btn text"
            disabled={inviting.isBusy || !chosen}
            onClick={() => void inviting.run()}
          >
            {inviting.isBusy ? "正在邀请…" : "邀请进入vozi"}
          </button>
          {message && <p role="status">{message}</p>}
        </>
      )}
    </section>
  );
}
