import type { NoticeKind } from "../../contract/online";

/** What the account's pages call things. A key that isn't listed is shown as it is. */

/** Where points came from or went, by the `source` of a log entry. */
export const pointsReasonLabels = new Map([
  ["register_gift", "注册赠送"],
  ["chat_cost", "聊天消耗"],
  ["checkin", "签到"],
  ["lottery", "抽奖"],
  ["refund", "退款"],
  ["referral", "邀请奖励"],
  ["admin", "官方发放"],
]);

export const propLabels = new Map([
  ["refresh_card", "刷新卡（重新生成不扣积分）"],
  ["retroactive_sign", "补签卡"],
  ["lottery_ticket", "抽奖券"],
  ["rebate_card", "返利卡"],
]);

export const userCentreTabs = [
  { key: "account", label: "我的账户" },
  { key: "logs", label: "积分详情" },
  { key: "props", label: "道具背包" },
  { key: "medals", label: "勋章墙" },
  { key: "notifs", label: "消息通知" },
  { key: "referral", label: "有奖邀请" },
  { key: "exp", label: "成长统计" },
  { key: "byok", label: "自定义 API" },
] as const;

export const settingsTabs = [
  { key: "account", label: "我的账户" },
  { key: "level", label: "用户等级" },
  { key: "decor", label: "我的装扮" },
  { key: "wallet", label: "我的钱包" },
  { key: "profile", label: "个人中心" },
  { key: "following", label: "我的关注" },
  { key: "fans", label: "我的粉丝" },
  { key: "orders", label: "支付记录" },
  { key: "points", label: "积分详情" },
  { key: "props", label: "道具背包" },
  { key: "prefs", label: "偏好设置" },
  { key: "notify", label: "通知设置" },
  { key: "blacklist", label: "黑名单" },
  { key: "lang", label: "界面语言" },
  { key: "byok", label: "自定义 AI 接口" },
] as const;

/** `isOn` is what those who read a preference take it for until the reader has chosen. */
export const userPreferences = [
  { key: "auto_scroll", label: "是否开启文本自动滚动", isOn: false },
  { key: "auto_copy", label: "发送消息自动复制", isOn: false },
  { key: "auto_bgm", label: "进入作品自动播放背景音乐（若作者设置自动播放）", isOn: false },
  { key: "sign_remind", label: "未签到时是否自动弹出签到提醒弹窗", isOn: true },
  { key: "comment_notify", label: "是否接收评论通知提示", isOn: true },
  { key: "refresh_confirm", label: "关闭刷新防误触（刷新卡剩余0张时关闭确认弹窗）", isOn: false },
  { key: "hide_anon", label: "匿名作品控制（是否屏蔽匿名发布的作品）", isOn: false },
] as const;

export const notificationTypes: readonly { key: NoticeKind; label: string }[] = [
  { key: "tip", label: "礼物通知" },
  { key: "comment", label: "作品评论" },
  { key: "mod_update", label: "Mod更新" },
  { key: "mod_comment", label: "Mod评论" },
  { key: "comment_reply", label: "评论被回复" },
  { key: "post_comment", label: "帖子评论" },
  { key: "referral", label: "邀请返利" },
  { key: "system", label: "系统消息" },
];

/** The fields of the lottery wheel, one after another. */
export const lotteryColors = [
  "#151B2B",
  "#3A1F2D",
  "#173B35",
  "#51401F",
  "#292A50",
  "#64313B",
  "#24515A",
  "#5A446B",
  "#8B6D37",
  "#9B6F72",
  "#C6B07A",
] as const;
