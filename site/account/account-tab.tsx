import { useState } from "react";
import { useNavigate } from "react-router";
import { levelProgress, levelTitle } from "../../contract/member-titles";
import type { Profile, SiteUser } from "../../contract/online";
import { Arriving } from "../controls/arriving";
import { ask } from "../controls/ask";
import { Outcome } from "../controls/outcome";
import { useOwnProfile, useTellChange } from "../controls/own-profile";
import { TitleChip } from "../controls/person";
import { Button, Form } from "../controls/pieces";
import { useAction } from "../controls/use-action";
import type { Loaded } from "../controls/use-loaded";
import { siteApi } from "../requests/site-api";
import {
  NameField,
  OwnPortrait,
  PortraitUpload,
  type ProfileForm,
  ProfileOutcome,
  SaveButton,
  SignatureField,
  useProfileForm,
} from "./profile-form";

export function AccountTab({ user }: { user: SiteUser }) {
  const profile = useOwnProfile();
  const form = useProfileForm(profile);
  return (
    <Arriving of={profile}>
      {own => (
        <div className="l-account">
          <OwnPage user={user} profile={own} form={form} />
          <div className="l-notes-side">
            <RealName profile={own} />
            <YouthMode profile={own} loaded={profile} />
            <section>
              <h3>💬 获取积分</h3>
              <p>
                积分通过<b>注册赠送、每日签到、每日大转盘、签到任务与平台活动</b>获取，用于聊天、生图等全站 AI 服务。
                <br />
                <span className="l-muted">
                  当前为「自定义 API 自接」运营阶段：充值/支付功能暂未开放；积分不可提现、不可兑换现金。
                </span>
              </p>
            </section>
          </div>
        </div>
      )}
    </Arriving>
  );
}

function OwnPage({ user, profile, form }: { user: SiteUser; profile: Profile; form: ProfileForm }) {
  const navigate = useNavigate();
  const { cur, need, pct } = levelProgress(user.exp);
  return (
    <Form className="l-form" onSend={() => form.saving.run()}>
      <div className="l-own-face">
        <OwnPortrait form={form} frame={user.frame_key} size={62} />
        <div>
          <TitleChip titleKey={user.title_key}>
            <span> · Lv.{user.level}</span>
          </TitleChip>
          <p className="l-muted">
            {levelTitle(user.level).desc}（当前等级经验 {cur}/{need}）
          </p>
          <div className="l-staff" style={{ "--done": `${pct * 100}%` } as React.CSSProperties} />
        </div>
        <PortraitUpload form={form} accept="image/png,image/jpeg,image/webp,image/gif">
          上传头像
        </PortraitUpload>
      </div>
      <NameField form={form} label="昵称" />
      <SignatureField form={form} label="个性签名" level={user.level} />
      <label className="ui-field">
        邮箱
        <input value={profile.email} translate="no" readOnly />
      </label>
      <div className="ui-actions">
        <SaveButton form={form} />
        <Button onClick={() => void navigate("/studio")}>我的作品</Button>
        <ProfileOutcome form={form} />
      </div>
    </Form>
  );
}

const nobody = { real_name: "", id_number: "" };

function RealName({ profile: { real_verified, has_realname } }: { profile: Profile }) {
  const tellChange = useTellChange();
  const [fields, setFields] = useState(nobody);
  const submitRealName = useAction(async () => {
    const real_name = fields.real_name.trim();
    const id_number = fields.id_number.trim();
    if (!real_name || !/^\d{17}[\dXx]$/.test(id_number)) throw new Error("请填写真实姓名与正确的 18 位身份证号");
    await siteApi.put("/user/profile", { real_name, id_number });
    setFields(nobody);
    await tellChange();
    return "实名信息已提交，等待管理员审核（身份证号加密存储）";
  });
  return (
    <section>
      <h3>实名认证 {real_verified ? "✅ 已认证" : has_realname && "⏳ 审核中"}</h3>
      <p>依据《未成年人网络保护条例》进行实名认证；身份证号 AES-256-GCM 加密存储，仅用于合规审核</p>
      {!real_verified && !has_realname && (
        <Form className="l-realname" noValidate onSend={() => submitRealName.run()}>
          <input
            placeholder="真实姓名"
            aria-label="真实姓名"
            autoComplete="off"
            value={fields.real_name}
            onChange={({ target }) => setFields({ ...fields, real_name: target.value })}
          />
          <input
            placeholder="18 位身份证号"
            aria-label="18 位身份证号"
            autoComplete="off"
            value={fields.id_number}
            onChange={({ target }) => setFields({ ...fields, id_number: target.value })}
          />
          <Button type="submit" disabled={submitRealName.isBusy}>
            {submitRealName.isBusy ? "正在提交…" : "提交认证"}
          </Button>
        </Form>
      )}
      {has_realname && !real_verified && <p className="l-info">实名信息已提交，请等待管理员审核。</p>}
      {!real_verified && <Outcome of={submitRealName} holds={has_realname} />}
    </section>
  );
}

const QUESTION = "开启青少年模式后：仅展示适合内容、禁止充值、夜间 22:00-8:00 暂停聊天。确认开启？";

const youthWords = (isOn: boolean): string => (isOn ? "青少年模式已开启 🛡️" : "已关闭青少年模式");

function YouthMode({ profile: { is_minor }, loaded }: { profile: Profile; loaded: Loaded<Profile> }) {
  const tellChange = useTellChange();
  const toggleYouthMode = useAction(async () => {
    await siteApi.put("/user/profile", { is_minor: !is_minor });
    loaded.change(profile => ({ ...profile, is_minor: !is_minor }));
    await tellChange();
    return youthWords(!is_minor);
  });
  return (
    <section>
      <h3>青少年模式 {is_minor && "🛡️ 已开启"}</h3>
      <p>仅展示「通用/儿童向」内容 · 禁止充值 · 夜间 22:00-8:00 暂停聊天</p>
      <Button
        disabled={toggleYouthMode.isBusy}
        onClick={async () => {
          if (is_minor || (await ask(QUESTION, "开启"))) void toggleYouthMode.run();
        }}
      >
        {is_minor ? "关闭" : "开启"}
      </Button>
      <Outcome of={toggleYouthMode} holds={toggleYouthMode.notice === youthWords(is_minor)} />
    </section>
  );
}
