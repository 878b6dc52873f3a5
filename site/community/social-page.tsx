import { Activity, useEffect, useState } from "react";
import { useLocation } from "react-router";
import { MobileNavButton } from "../controls/page-title";
import { Choices } from "../controls/pieces";
import { useKept } from "../controls/reader";
import { useLanguage } from "../languages/use-language";
import { recall, remember } from "../requests/page-memory";
import { usePageName } from "../requests/tab-title";
import { ChatRooms } from "./chat-rooms";
import { Forum } from "./forum";

const TAB = "bm_social_tab";

const tabs = [
  ["chat", "💬 聊天"],
  ["forum", "🏮 论坛"],
] as const;

/** Rooms and forum under one roof, at "/social". What is written in one waits while the other is looked at. */
export function SocialPage() {
  const { key, search } = useLocation();
  const visits = useKept("social visits", () => new Map<string, boolean>());
  const [isChat, setChat] = useState(
    // An address that names a post leads to it, whatever was looked at last, and the way back to what was looked at there.
    () => visits.get(key) ?? (!new URLSearchParams(search).has("post") && (recall(TAB) ?? "chat") === "chat"),
  );
  useEffect(() => void visits.set(key, isChat), [visits, key, isChat]);
  const { t } = useLanguage();
  usePageName(isChat ? t("chat") : "");
  return (
    <main id="l-main" className="content l-social" lang="zh-Hans" dir="ltr">
      <header className="l-social-bar">
        <MobileNavButton />
        <div className="wr-tabs">
          <Choices
            of={tabs}
            chosen={isChat ? "chat" : "forum"}
            onChoose={tab => {
              remember(TAB, tab);
              setChat(tab === "chat");
            }}
          />
        </div>
      </header>
      <Activity mode={isChat ? "visible" : "hidden"}>
        <ChatRooms />
      </Activity>
      <Activity mode={isChat ? "hidden" : "visible"}>
        <Forum name={t("chat")} />
      </Activity>
    </main>
  );
}
