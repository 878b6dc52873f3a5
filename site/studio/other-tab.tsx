import { CgImages } from "./cg-images";
import { ChatMedia } from "./chat-media";
import { ConfigText } from "./config-fields";
import { GenerationParams, Openings, PlayRules, QuickCommands } from "./play-settings";
import { PreChatFormEditor } from "./pre-chat-form-editor";
import { RegexScripts } from "./regex-scripts";

/** How the work looks, sounds and plays. */
export function OtherTab() {
  return (
    <div className="st-fields">
      <ChatMedia />
      <CgImages />
      <PlayRules />
      <RegexScripts />
      <GenerationParams />
      <QuickCommands />
      <Openings />
      <PreChatFormEditor />
      <ConfigText
        member="custom_css"
        name="自定义 CSS"
        note="（注入聊天界面）"
        kind="code"
        height={4}
        placeholder={"示例：\n* { ... }"}
      />
    </div>
  );
}
