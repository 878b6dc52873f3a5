import { useEffect, useEffectEvent, useState } from "react";
import type { GuestInvited, GuestList } from "../../contract/play";
import { siteApi } from "../requests/site-api";

const PATH = "/conversations/invite";

/** Invites someone whom the reader has met in this conversation to keep writing to them. */
export function GuestInvitation({ conversation }: { conversation: string }) {
  const [list, setList] = useState<GuestList | null>(null);
  const [chosen, setChosen] = useState("");
  const [failure, setFailure] = useState("");
  const [message, setMessage] = useState("");
  const [isBusy, setBusy] = useState(false);

  async function load(): Promise<void> {
    setFailure("");
    try {
      const list = await siteApi.get<GuestList>(PATH, { conversation_id: conversation });
      setList(list);
      setChosen(chosen => list.people.find(({ id }) => id === chosen)?.id ?? list.people[0]?.id ?? "");
    } catch (error) {
      setFailure((error as Error).message);
    }
  }
  const loadFirst = useEffectEvent(load);
  useEffect(() => void loadFirst(), []);

  async function invite(): Promise<void> {
    setBusy(true);
    setMessage("");
    try {
      const { name, existing } = await siteApi.post<GuestInvited>(PATH, {
        conversation_id: conversation,
        characterId: chosen,
        anchor: list?.anchor,
      });
      setMessage(`${name}${existing ? "已在vozi中。" : "已携带此刻的共同记忆进入vozi。"}`);
    } catch (error) {
      setMessage((error as Error).message);
      // The story may have moved on.
      await load();
    }
    setBusy(false);
  }

  return (
    <section className="l-invite">
      <h3>从此存档邀请</h3>
      {failure ? (
        <p role="alert">
          暂时无法读取可邀请角色。{failure}
          <button type="button" className="wr-btn text" onClick={() => void load()}>
            重新读取角色
          </button>
        </p>
      ) : !list ? (
        <p className="l-muted">正在读取角色…</p>
      ) : list.people.length === 0 ? (
        <p className="l-muted">与角色在剧情中实际相遇后，可在这里邀请对方。</p>
      ) : (
        <>
          <label>
            <span className="ui-hidden">已相遇的角色 </span>
            <select
              translate="no"
              value={chosen}
              disabled={isBusy}
              onChange={event => {
                setChosen(event.target.value);
                setMessage("");
              }}
            >
              {list.people.map(({ id, name, chapter }) => (
                <option key={id} value={id}>
                  {name} · {chapter}
                </option>
              ))}
            </select>
          </label>
          <button type="button" className="wr-btn text" disabled={isBusy || !chosen} onClick={() => void invite()}>
            {isBusy ? "正在邀请…" : "邀请进入vozi"}
          </button>
          {message && <p role="status">{message}</p>}
        </>
      )}
    </section>
  );
}
