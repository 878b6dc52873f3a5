import type { Milestone, Referral } from "../../contract/online";
import { ActionButton } from "../controls/action-button";
import { Arriving } from "../controls/arriving";
import { copy } from "../controls/copy";
import { TitleChip } from "../controls/person";
import { useAction } from "../controls/use-action";
import { useLoaded } from "../controls/use-loaded";
import { siteApi } from "../requests/site-api";
import { Figures } from "./figures";
import type { TabParts } from "./tab-parts";

export function ReferralTab({ user }: TabParts) {
  const referral = useLoaded(() => siteApi.get<Partial<Referral>>("/user/referral"), user.id);
  const link = `${location.origin}/auth?mode=register&ref=${encodeURIComponent(user.id)}`;
  const copying = useAction(async () => {
    await copy(link);
    return "已复制";
  });
  return (
    <Arriving of={referral}>
      {({ qualified = 0, referrees = 0, rewards = 0, milestones = [] }) => (
        <>
          <Figures of={{ 已达标好友: qualified, 注册好友总数: referrees, 已获邀请经验: rewards }} />
          <div className="l-info l-invite-note">
            🌟 每邀请 1 位好友<b>完成注册、登录并游玩第一个作品</b>，你立即获得 <b>+50 经验值</b>
            （实时到账）。复制下方邀请链接发给好友（注册时自动绑定关系）：
            <div>
              <code translate="no">{link}</code>
              <ActionButton className="small" action={copying}>
                复制
              </ActionButton>
              <span role="status">{copying.notice}</span>
              {copying.failure && <span role="alert">{copying.failure}</span>}
            </div>
          </div>
          <h3>
            🏆 邀请里程碑奖励 <small>达标自动发放 · 可到「设置 → 我的装扮」佩戴</small>
          </h3>
          <ul className="l-milestones">
            {milestones.map(milestone => (
              <ReferralMilestoneCard key={milestone.kind} milestone={milestone} qualified={qualified} />
            ))}
          </ul>
        </>
      )}
    </Arriving>
  );
}

const rewards: Record<Milestone["kind"], { name: string; condition: string; frame?: string; sign?: string }> = {
  title_share: { name: "分享达人", condition: "邀请 3 位好友注册并游玩" },
  frame_super: { name: "超级达人头像框", condition: "邀请 10 位好友注册并游玩", frame: "fs", sign: "⚡" },
  frame_noble: { name: "贵族头像框", condition: "邀请 100 位好友注册并游玩 · 网站元老", frame: "fn", sign: "👑" },
};

function ReferralMilestoneCard({ milestone, qualified }: { milestone: Milestone; qualified: number }) {
  const { kind, need, awarded, display } = milestone;
  const { name, condition, frame, sign } = rewards[kind] ?? rewards.frame_noble;
  const done = Math.min(Math.round((qualified / need) * 100), 100);
  return (
    <li className={awarded ? "awarded" : undefined}>
      {frame ? (
        <span className={`avatar rank-ava ${frame}`} style={{ "--size": "52px" } as React.CSSProperties}>
          <span aria-hidden="true">{sign}</span>
        </span>
      ) : (
        <TitleChip titleKey="tshare" name={display} />
      )}
      <div>
        <b>
          {name} {awarded && "✅ 已解锁"}
        </b>
        <p className="l-muted">{condition}</p>
      </div>
      <div className="l-staff" style={{ "--done": `${done}%` } as React.CSSProperties} />
      <span>
        {qualified} / {need} 人
      </span>
    </li>
  );
}
