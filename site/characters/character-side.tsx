import type { SiteCharacter } from "../../contract/online";
import { usePart } from "../controls/store";
import { Tool } from "../conversation/message-row";
import { ConversationList, SidePanel } from "../conversation/side-panel";
import { Face } from "./face";
import type { Talk } from "./talk";

interface SideParts {
  talk: Talk;
  characters: SiteCharacter[];
  /** In narrow windows it lies over the conversation. */
  isOpen: boolean;
  onClose(): void;
  onFold(): void;
  onBegin(): Promise<void> | void;
  onChoose(character: SiteCharacter): void;
}

/** Everybody whom one can talk with, and the conversations with whoever is there. */
export function CharacterSide({ talk, characters, isOpen, onClose, onFold, onBegin, onChoose }: SideParts) {
  const { play, character } = talk;
  // Whoever may talk always has a conversation.
  const isLoading = usePart(play, state => state.opening.state !== "ready") && !play.isGuest;

  return (
    <SidePanel label="角色与会话" isOpen={isOpen} onClose={onClose}>
      <div className="l-way">
        <b>🌐 汐屿聊天</b>
        <Tool
          onClick={() => {
            onClose();
            return onBegin();
          }}
        >
          ＋ 新对话
        </Tool>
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
      <ConversationList
        play={play}
        question="确定删除该会话？聊天记录将一并删除。"
        sign="🗑"
        isComplete={!isLoading}
        onClose={onClose}
      />
    </SidePanel>
  );
}
