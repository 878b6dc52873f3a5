import { useEffect, useEffectEvent, useRef } from "react";
import type { SiteCharacter } from "../../contract/online";
import { ask } from "../controls/ask";
import { usePart } from "../controls/store";
import { deleteConversation, openConversation } from "../conversation/conversations";
import { Face } from "./face";
import type { Talk } from "./talk";

interface SideParts {
  talk: Talk;
  characters: SiteCharacter[];
  /** In narrow windows it lies over the conversation. */
  isOpen: boolean;
  onClose(): void;
  onFold(): void;
  onBegin(): void;
  onChoose(character: SiteCharacter): void;
}

/** Everybody whom one can talk with, and the conversations with whoever is there. */
export function CharacterSide({ talk, characters, isOpen, onClose, onFold, onBegin, onChoose }: SideParts) {
  const { session, character } = talk;
  const conversations = usePart(session, state => state.conversations);
  const openId = usePart(session, state => state.openId);
  // Whoever may talk always has a conversation.
  const isLoading = usePart(session, state => state.opening.state !== "ready") && !session.isGuest;
  const side = useRef<HTMLElement>(null);
  const close = useEffectEvent(onClose);
  useEffect(() => {
    if (!isOpen) return;
    const before = document.activeElement as HTMLElement | null;
    side.current?.querySelector("button")?.focus();
    const wide = matchMedia("(min-width: 769px)");
    const stopLying = () => close();
    wide.addEventListener("change", stopLying);
    return () => {
      wide.removeEventListener("change", stopLying);
      before?.focus();
    };
  }, [isOpen]);

  async function remove(id: string, row: Element | null): Promise<void> {
    if (!(await ask("确定删除该会话？聊天记录将一并删除。", "删除会话"))) return;
    const neighbour = row?.nextElementSibling ?? row?.previousElementSibling;
    await deleteConversation(session, id);
    // The focus would go with the row.
    if (!row?.isConnected) (neighbour ?? side.current)?.querySelector("button")?.focus();
  }

  return (
    <aside
      ref={side}
      className={`ordinary-conversations${isOpen ? " open" : ""}`}
      aria-label="角色与会话"
      onKeyDown={event => {
        if (isOpen && event.key === "Escape") onClose();
      }}
    >
      <div className="l-way">
        <b>🌐 汐屿聊天</b>
        <button
          type="button"
          className="wr-btn text"
          onClick={() => {
            onClose();
            onBegin();
          }}
        >
          ＋ 新对话
        </button>
        <button type="button" title="收起侧栏" aria-label="收起侧栏" data-fold="" onClick={onFold}>
          «
        </button>
      </div>
      <h2 className="l-over">选择聊天对象</h2>
      <ul className="l-people-list">
        {characters.map(one => (
          <li key={one.id}>
            <button
              type="button"
              aria-pressed={one.id === character.id}
              onClick={() => {
                onClose();
                if (one.id !== character.id) onChoose(one);
              }}
            >
              <Face avatar={one.char_avatar} />
              <b translate="no">{one.name}</b>
            </button>
          </li>
        ))}
        {characters.length === 0 && <li className="l-muted">暂无角色卡（去「创作 → 制作角色卡」创建）</li>}
      </ul>
      <ul className="l-sessions">
        {conversations.map(({ id, name }) => (
          <li key={id}>
            <button
              type="button"
              className="wr-session"
              aria-pressed={id === openId}
              onClick={() => {
                onClose();
                void openConversation(session, id);
              }}
            >
              <b translate="no" title={name}>
                {name}
              </b>
            </button>
            <button
              type="button"
              className="l-drop"
              title="删除该会话"
              aria-label={`删除${name}`}
              onClick={({ currentTarget }) => void remove(id, currentTarget.closest("li"))}
            >
              🗑
            </button>
          </li>
        ))}
        {conversations.length === 0 && !isLoading && <li className="l-muted">暂无会话</li>}
      </ul>
    </aside>
  );
}
