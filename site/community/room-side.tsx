import { useState } from "react";
import type { Person, RoomLists } from "../../contract/online";
import { Arriving } from "../controls/arriving";
import { ask } from "../controls/ask";
import { Avatar } from "../controls/person";
import { Form, TextButton } from "../controls/pieces";
import { type Action, type Told, useAction, useTold } from "../controls/use-action";
import { type Line, useLine } from "../controls/use-line";
import { type Loaded, useLoaded } from "../controls/use-loaded";
import { siteApi } from "../requests/site-api";
import { Notice } from "./notice";

interface SideParts {
  rooms: Loaded<RoomLists>;
  current: string;
  onOpen(id: string): void;
  onDirect(userId: string): Promise<void>;
}

/** Where one can go, and to whom. */
export function RoomSide({ rooms, current, onOpen, onDirect }: SideParts) {
  const target = useLine("direct message to");
  const told = useTold();
  const direct = useAction(async () => {
    await onDirect(target.text.trim());
    target.clear();
  }, told);
  const here = (id: string) => (id === current ? "page" : undefined);
  return (
    <aside className="l-room-side" aria-label="会话">
      {/* In a narrow window the open room, whose name is the page's, isn't beside it. */}
      <h1 className="ui-hidden mob-only">会话</h1>
      <Arriving of={rooms}>
        {({ publics, directs }) => (
          <>
            <h2>聊天室</h2>
            {publics.map(({ id, name, msg_count }) => (
              <button key={id} type="button" className="l-room" aria-current={here(id)} onClick={() => onOpen(id)}>
                <span>
                  👥 <span translate="no">{name}</span>
                </span>
                <small>（{msg_count || 0}）</small>
              </button>
            ))}
            <h2>私信</h2>
            {directs.map(({ room_id, peer_name }) => (
              <button
                key={room_id}
                type="button"
                className="l-room"
                aria-current={here(room_id)}
                onClick={() => onOpen(room_id)}
              >
                <span>
                  👤 <span translate="no">{peer_name || "私信"}</span>
                </span>
              </button>
            ))}
            {directs.length === 0 && <p className="l-muted l-none">暂无私信</p>}
          </>
        )}
      </Arriving>
      <LineForm label="输入用户 ID 发起私信" button="发起私信" line={target} action={direct} />
      <Notice of={direct} />
      <Friends onDirect={onDirect} told={told} />
    </aside>
  );
}

function Friends({ onDirect, told }: Pick<SideParts, "onDirect"> & { told: Told }) {
  const friends = useLoaded(() => siteApi.list<Person>("/user/friends"), "friends");
  const keywords = useLine("friends to find");
  const [found, setFound] = useState<{ keywords: string; people: Person[] } | null>(null);
  const visit = useAction(onDirect, told);
  const searchUsers = useAction(async () => {
    const { text } = keywords;
    setFound({ keywords: text, people: await siteApi.list("/user/search", { keywords: text.trim() }) });
  }, told);
  const change = useAction(async (task: () => Promise<unknown>) => {
    await task();
    await friends.reload();
  }, told);

  const addFriend = (target_id: string) =>
    change.run(async () => {
      await siteApi.post("/user/friends", { target_id });
      keywords.clear();
      setFound(now => (now === found ? null : now));
    });
  async function removeFriend(target_id: string): Promise<void> {
    if (await ask("确定删除该好友？", "删除")) await change.run(() => siteApi.del("/user/friends", { target_id }));
  }

  return (
    <>
      <h2>好友（{friends.value?.length ?? 0}）</h2>
      {friends.value?.map(({ id, name, avatar, level }) => (
        <div key={id} className="l-friend">
          <button type="button" className="l-room" disabled={visit.isBusy} onClick={() => void visit.run(id)}>
            {/^(?:\/|http)/.test(avatar) ? <Avatar avatar={avatar} size={30} /> : <i>👤</i>}
            <span translate="no">{name}</span>
            <small>Lv.{level}</small>
          </button>
          <button
            type="button"
            title="删除好友"
            aria-label={`删除好友 ${name}`}
            disabled={change.isBusy}
            onClick={() => void removeFriend(id)}
          >
            ✕
          </button>
        </div>
      ))}
      {friends.value?.length === 0 && <p className="l-muted l-none">还没有好友，搜索添加一个吧～</p>}
      <Notice of={visit} />
      <LineForm label="搜索用户名添加好友" button="搜索" line={keywords} action={searchUsers} />
      {/* Other words may have been typed before it came. */}
      {found?.keywords === keywords.text && (
        <ul className="l-room-found">
          {found.people.map(({ id, name, level }) => (
            <li key={id}>
              <span translate="no">{name}</span>
              <small>Lv.{level}</small>
              <TextButton disabled={change.isBusy} onClick={() => void addFriend(id)}>
                ＋ 加好友
              </TextButton>
            </li>
          ))}
          {found.people.length === 0 && <li>没有找到这位用户。</li>}
        </ul>
      )}
      <Notice of={searchUsers} />
      <Notice of={change} />
    </>
  );
}

interface LineParts {
  label: string;
  button: string;
  line: Line;
  action: Action;
}

function LineForm({ label, button, line: { text, write }, action }: LineParts) {
  function submit(): void {
    if (text.trim()) void action.run();
  }
  return (
    <Form className="l-joined" onSend={submit}>
      <input
        placeholder={label}
        aria-label={label}
        translate="no"
        value={text}
        onChange={({ target }) => write(target.value)}
      />
      <TextButton type="submit" disabled={action.isBusy}>
        {button}
      </TextButton>
    </Form>
  );
}
