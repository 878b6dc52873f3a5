import type { PlayConfig, WorldApp } from "../../contract/play";
import { ButtonLink, TextLink } from "../controls/pieces";
import { useHost } from "../requests/host";
import { signInPath } from "../requests/return-path";
import "./chat-widgets.css";

/** What a reply costs: in the application that is between the reader and the model's own service. */
export function ModelUsageNote({
  workflow,
  voice = false,
}: {
  workflow?: PlayConfig["workflow_billing"];
  voice?: boolean;
}) {
  const { application } = useHost();
  return (
    <details
      className="l-usage"
      onKeyDown={event => {
        if (event.key === "Escape") event.currentTarget.open = false;
      }}
      // It lies over the story.
      onBlur={({ currentTarget, relatedTarget }) => {
        if (!currentTarget.contains(relatedTarget)) currentTarget.open = false;
      }}
    >
      <summary>模型用量说明</summary>
      <div tabIndex={-1}>
        <p>
          {application
            ? "会话使用软件中配置的模型。在线模型的费用由你的服务商结算。"
            : "会话使用站点的模型，以积分结算。使用自己的模型时，费用由你的服务商结算。"}
        </p>
        {workflow?.enabled && workflow.extra_steps > 0 && (
          <p>本作品额外调用 {workflow.extra_steps} 个工作流中间步骤，分别调用各步骤的模型。</p>
        )}
        {voice && application && <p>语音功能按本机配置使用。</p>}
        <p>{application ? "模型调用记录可在澜庭汐屿设置中查看。" : "积分记录可在个人中心查看。"}</p>
      </div>
    </details>
  );
}

/** Stands over a draft that its author tries out. */
export function PrivatePreviewBanner({ app, version }: { app: WorldApp; version?: number }) {
  const { application } = useHost();
  return (
    <div className="l-preview" role="status">
      <b>
        {app.char_card ? "角色卡" : "作品"}私有草稿预览{version ? ` · v${version}` : ""}
      </b>
      <p>
        {application
          ? "本机草稿预览使用单独的测试会话。模型用量取决于你选择的本地或在线模型。"
          : "草稿预览使用单独的测试会话，读者看不到。"}
      </p>
      <TextLink to={`/studio/${encodeURIComponent(app.id)}`}>返回编辑</TextLink>
    </div>
  );
}

/** Stands in the place of the draft while nobody is signed in. */
export function GuestPlayPrompt({ title, returnTo }: { title: string; returnTo: string }) {
  return (
    <section className="l-guest-prompt">
      <h3>登录后，继续你的故事</h3>
      <p>当前可浏览《{title}》。登录后即可创建对话、保存进度，完成后返回这里继续。</p>
      <ButtonLink className="primary" to={signInPath(returnTo)}>
        登录并开始游玩
      </ButtonLink>
    </section>
  );
}

/** What a reply cost, in points. */
interface ReplyCost {
  total_cost?: number;
  /** Counts where there is no total. */
  points_cost?: number;
  workflow_cost?: number;
  reply_free?: boolean;
}

export function MessageCostLine({ message }: { message: ReplyCost }) {
  const { application } = useHost();
  const { points_cost = 0, total_cost = points_cost, workflow_cost = 0, reply_free } = message;
  return (
    <>
      {application && <span className={total_cost > 0 ? "l-paid" : undefined}>本机会话</span>}
      {reply_free && total_cost > 0 && <span>主回复免费</span>}
      {workflow_cost > 0 && <span>含工作流 {workflow_cost} 积分</span>}
    </>
  );
}
