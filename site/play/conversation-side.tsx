import { useState } from "react";
import { useLocation, useNavigate } from "react-router";
import type { OpenedNovel } from "../../contract/novel";
import type { WorldApp } from "../../contract/play";
import { TextButton } from "../controls/pieces";
import { beginConversation } from "../conversation/conversations";
import { Tool } from "../conversation/message-row";
import { stopEditing } from "../conversation/play-edits";
import type { Play } from "../conversation/play-state";
import { ConversationList, SidePanel } from "../conversation/side-panel";
import { useHost } from "../requests/host";
import { pathOf, signInPath } from "../requests/return-path";
import { siteApi } from "../requests/site-api";
import { Description } from "../texts/description";
import { WorldIcon } from "../worlds/world-icon";

interface SideParts {
  play: Play;
  world: WorldApp;
  /** In narrow windows it lies over the story. */
  isOpen: boolean;
  onClose(): void;
  onFold(): void;
  onRate(): void;
  onSearch(): void;
}

/** The other conversations with this world, and what the world is. */
export function ConversationSide({ play, world, isOpen, onClose, onFold, onRate, onSearch }: SideParts) {
  const { place } = play;
  const [hasDetail, setDetail] = useState(false);
  const navigate = useNavigate();
  const location = useLocation();

  const { application } = useHost();

  /** The service keeps it, but only the application lists manuscripts without their conversations. */
  async function findManuscript(conversation_id: string): Promise<string> {
    const place = { conversation_id, expected_app_id: world.id };
    const novel = await siteApi
      .post<OpenedNovel>("/conversations/novel", { ...place, action: "open" })
      .catch(() => null);
    return novel?.revision ? "它的书稿以后也打不开了，需要的话请先导出。" : "";
  }

  async function goBack(): Promise<void> {
    if (await stopEditing(play)) await navigate(`/${place.isPreview ? "studio" : "app"}/${place.id}`);
  }

  return (
    <SidePanel label="会话" isOpen={isOpen} onClose={onClose}>
      <div className="l-way" role="group" aria-label="会话导航">
        <TextButton onClick={() => void goBack()}>
          <WorldIcon name="back" />
          返回
        </TextButton>
        <Tool
          onClick={() => {
            onClose();
            return play.isGuest ? navigate(signInPath(pathOf(location))) : beginConversation(play);
          }}
        >
          <WorldIcon name="add" size={15} />
          新对话
        </Tool>
        <TextButton title="收起侧栏" aria-label="收起侧栏" data-fold="" onClick={onFold}>
          «
        </TextButton>
      </div>
      <h2 translate="no" title={world.name}>
        {world.name}
      </h2>
      <div className="l-about wr-tabs">
        <button type="button" aria-pressed={hasDetail} onClick={() => setDetail(!hasDetail)}>
          作品详情
        </button>
        {!play.isGuest && (
          <TextButton data-find-session="" title="会话搜索（Ctrl+Shift+F）" onClick={onSearch}>
            会话搜索
          </TextButton>
        )}
      </div>
      {hasDetail && <Detail world={world} onRate={place.isPreview || world.is_deleted ? undefined : onRate} />}
      <ConversationList
        play={play}
        question="确定删除该会话？"
        findLoss={application ? undefined : findManuscript}
        sign="✕"
        onClose={onClose}
      />
    </SidePanel>
  );
}

/** Nobody rates a draft, nor what its author has taken back. */
function Detail({ world, onRate }: { world: WorldApp; onRate?(): void }) {
  const { description, summary, rating_count: count = 0, rating_sum: sum = 0 } = world;
  return (
    <section className="l-detail">
      <Description text={description || summary || "暂无介绍"} />
      <div className="ui-actions">
        <span>
          ⭐ 评分：{count ? (sum / count).toFixed(1) : "-"}（{count} 人）
        </span>
        {onRate && <TextButton onClick={onRate}>立即评分</TextButton>}
      </div>
    </section>
  );
}
