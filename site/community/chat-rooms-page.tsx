import { MobileNavButton } from "../controls/page-title";
import { ChatRooms } from "./chat-rooms";

/** Where readers talk with each other, at "/chat". */
export const ChatRoomsPage = () => (
  <main id="l-main" className="content l-social" lang="zh-Hans" dir="ltr">
    <header className="l-social-bar">
      <MobileNavButton />
    </header>
    <ChatRooms />
  </main>
);
