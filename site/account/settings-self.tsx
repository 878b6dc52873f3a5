import { Link } from "react-router";
import { pictureTypes } from "../../contract/media-path";
import { levelTitle } from "../../contract/member-titles";
import type { Privileges } from "../../contract/online";
import { Arriving } from "../controls/arriving";
import { Button, Form } from "../controls/pieces";
import { useAction } from "../controls/use-action";
import { useLoaded } from "../controls/use-loaded";
import { siteApi } from "../requests/site-api";
import { Figures } from "./figures";
import { NameField, OwnPortrait, PortraitUpload, ProfileOutcome, SaveButton, SignatureField } from "./profile-form";
import type { SettingsParts } from "./tab-parts";

/** Who the reader is, how far they have come, and what they have. */

export function AccountPage({ user, profile, form }: SettingsParts) {
  const resetting = useAction(async () => "演示环境：请直接使用注册密码登录");
  return (
    <>
      <h3>我的账户</h3>
      <Arriving of={profile}>
        {({ email, id }) => (
          <Form className="l-form" onSend={() => form.saving.run()}>
            <div className="l-own-face">
              <OwnPortrait form={form} frame={user.frame_key} size={56} />
              <PortraitUpload form={form} accept={pictureTypes.join()}>
                修改头像
              </PortraitUpload>
            </div>
            <div className="s-grid">
              <NameField form={form} label="用户名" />
              <label className="ui-field">
                邮箱
                <input value={email} translate="no" readOnly />
              </label>
              <label className="ui-field">
                用户 ID
                <input value={id} translate="no" readOnly />
              </label>
              <label className="ui-field">
                性别
                <select
                  value={form.fields.gender ?? 0}
                  onChange={({ target }) => form.edit({ gender: Number(target.value) })}
                >
                  <option value={0}>保密</option>
                  <option value={1}>男</option>
                  <option value={2}>女</option>
                </select>
              </label>
            </div>
            <SignatureField form={form} label="个性签名" level={user.level} />
            <p>
              <b>积分：{user.points.toLocaleString("zh-Hans")}（签到、签到任务与平台活动获取）</b>
            </p>
            <section className="ui-line">
              <div>
                <b>密码</b>
                <small>登录使用注册时设置的密码</small>
                <p role="status">{resetting.notice}</p>
              </div>
              <Button className="small" onClick={() => void resetting.run()}>
                重置密码
              </Button>
            </section>
            <p className="l-muted">
              官方社区：<Link to="/forum">论坛</Link> · <Link to="/chat">聊天室</Link>
            </p>
            <div className="ui-actions">
              <SaveButton form={form} />
              <ProfileOutcome form={form} />
            </div>
          </Form>
        )}
      </Arriving>
    </>
  );
}

const NO_LIMIT = 9999;

export function LevelPage({ user }: SettingsParts) {
  const privileges = useLoaded(() => siteApi.get<Privileges>("/user/privileges"), user.id);
  return (
    <>
      <h3>用户等级</h3>
      <Arriving of={privileges}>
        {({ level, exp, cur, need, ...may }) => (
          <>
            <Figures
              of={{ 等级: `Lv.${level}`, 累计经验: exp.toLocaleString("zh-Hans"), 头衔: levelTitle(level).name }}
            />
            <section>
              <h4>我的等级权益</h4>
              <ul className="l-rights">
                <li>
                  🗨 每日发帖上限：{may.dailyPostLimit === NO_LIMIT ? "不限" : `${may.dailyPostLimit} 条`}
                  （提升等级可提升上限）
                </li>
                <li>⏱ 发帖间隔：{may.postIntervalSec} 秒（Lv.11 起缩短）</li>
                <li>
                  ✏ 编辑/删除自己的帖子：{may.canEditOwn ? "已解锁（Lv.41 权益）" : "Lv.41 解锁"} · 富文本标题：
                  {may.richTitle ? "已解锁" : "Lv.21 解锁"} · 自定义签名：{may.customBio ? "已解锁" : "Lv.11 解锁"}
                </li>
                <li>
                  ⚡ 经验获取加成：<b>+{may.expBoost}%</b>
                </li>
              </ul>
            </section>
            <section>
              <h4>升级进度</h4>
              <div
                className="l-staff"
                style={{ "--done": `${Math.min(Math.round((cur / need) * 100), 100)}%` } as React.CSSProperties}
              />
              <p className="l-muted">
                {cur.toLocaleString("zh-Hans")} / {need.toLocaleString("zh-Hans")} 经验（距 Lv.{level + 1}）
              </p>
            </section>
            <section>
              <h4>获取经验值（完整权益表见个人中心「成长统计」）</h4>
              <ol className="l-growth-ways">
                {waysToGrow.map(([name, text], place) => (
                  <li key={name}>
                    <b>
                      {place + 1}、{name}
                    </b>
                    <br />
                    <small>{text}</small>
                  </li>
                ))}
              </ol>
            </section>
          </>
        )}
      </Arriving>
    </>
  );
}

const waysToGrow = [
  ["活跃", "每日登录 +10 经验；游玩作品每个作品 +1 经验（每日封顶 10 个作品）"],
  ["邀请", "每邀请 1 位好友完成注册、登录并游玩第一个作品，+50 经验值（实时到账）"],
  ["创作", "作品每 100 人次游玩，创作者 +1 经验值"],
  ["加成", "Lv.21 起获得经验获取加成：+5% ~ +50%（随境界提升）"],
] as const;

export const WalletPage = ({ user: { points, stardust, shells }, leaveFor }: SettingsParts) => (
  <>
    <h3>我的钱包</h3>
    <Figures of={{ 积分: points.toLocaleString("zh-Hans"), 紫晶: stardust, 贝壳: shells }} />
    <p className="l-info">
      积分规则：积分可用于聊天、生图等全站服务；积分不可提现、不可兑换现金（合规要求）。紫晶通过签到获得，可在紫晶商店兑换道具。
    </p>
    <div className="ui-actions">
      <Button onClick={() => leaveFor("/gifts")}>去购买礼包</Button>
      <Button className="primary" onClick={() => leaveFor("/checkin")}>
        去签到赚紫晶
      </Button>
    </div>
  </>
);

export const ProfilePage = ({ profile, leaveFor }: SettingsParts) => (
  <>
    <h3>个人中心</h3>
    <div className="l-form">
      <div className="ui-actions">
        <Button onClick={() => leaveFor("/user")}>查看完整个人中心 →</Button>
      </div>
      <Arriving of={profile}>
        {({ fans = 0, following = 0, app_count = 0 }) => (
          <p>
            粉丝 {fans} · 关注 {following} · 已发布作品 {app_count}
          </p>
        )}
      </Arriving>
    </div>
  </>
);
