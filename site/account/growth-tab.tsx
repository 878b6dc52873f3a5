import { boostOfLevel, levelExpNeed } from "../../contract/member-levels";
import { levelProgress, memberLevelTitles } from "../../contract/member-titles";
import type { DaySpending } from "../../contract/online";
import { Arriving } from "../controls/arriving";
import { TitleChip } from "../controls/person";
import { Table } from "../controls/pieces";
import { useLoaded } from "../controls/use-loaded";
import { siteApi } from "../requests/site-api";
import type { TabParts } from "./tab-parts";

/** What each ten levels bring, the lowest first. */
const privileges = [
  "基础功能：浏览、发帖/评论、上传头像、个人主页；每日发帖数限制 5 条",
  "自定义签名；参与投票；发帖间隔缩短；每日发帖数提升至 10 条",
  "个人空间背景自定义；发帖可加粗/彩色标题；获得初级社区勋章；经验获取 +5%",
  "发起投票；使用站内信；文件上传大小提升；每日发帖数 30 条；经验获取 +10%",
  "隐身登录；编辑/删除自己已发布的帖子；举报优先处理；每日发帖数 50 条；经验获取 +15%",
  "每日发帖不限；昵称专属颜色；进入活跃排行榜；经验获取 +20%",
  "自己管理的版块内可置顶帖子；发起活动；邀请好友注册获得额外经验；经验获取 +25%",
  "创建兴趣群组；申请成为版主/管理员；获得高级专属徽章；经验获取 +30%",
  "全站影响力标识；专属客服通道；参与网站运营建议；经验获取 +40%",
  "自定义个性头衔；全站广播祝贺；线下活动优先邀请；终身荣誉身份；经验获取 +50%",
];

const growthTiers = memberLevelTitles.map(({ from, name }, tier) => ({
  from,
  range: `${from}-${from + 9}`,
  titleKey: `t${tier + 1}`,
  name,
  need: levelExpNeed(from),
  brings: privileges[tier],
}));

export function GrowthTab({ user }: TabParts) {
  const spending = useLoaded(() => siteApi.list<Partial<DaySpending>>("/user/exp-stat"), user.id);
  const { level } = levelProgress(user.exp);
  const boost = boostOfLevel(user.level);
  return (
    <>
      <h3>
        🏆 等级权益（每 10 级一个层次）
        <small>
          当前经验获取 <b>+{boost && `${boost}%`}</b>
        </small>
      </h3>
      <div className="l-scroll">
        <Table className="l-table l-tiers" heads={["等级范围", "头衔", "每级经验", "权益"]}>
          {growthTiers.map(({ from, range, titleKey, need, brings }) => (
            <tr key={from} className={level >= from ? "reached" : undefined}>
              <td>{range}</td>
              <td>
                <TitleChip titleKey={titleKey} />
              </td>
              <td>{need}</td>
              <td>{brings}</td>
            </tr>
          ))}
        </Table>
      </div>
      <p className="l-muted">
        小提示：经验获取加成随等级自动生效；投票/站内信/群组/版主/活动等高级权益将在相应功能上线时同步开放。
      </p>
      <div className="l-two">
        <section>
          <h3>⚡ 获取经验值</h3>
          <ol className="l-growth-ways">
            <li>
              1. <b>活跃</b>：每日登录 +10 经验；游玩作品每作品 +1 经验（每日封顶 10 个作品）。
            </li>
            <li>
              2. <b>邀请</b>：每邀请 1 位好友完成注册、登录并开启游玩第一个作品，+50 经验值（实时到账）。
            </li>
            <li>
              3. <b>创作</b>：作品每 100 人次游玩，创作者 +1 经验值。
            </li>
          </ol>
        </section>
        <section>
          <h3>📊 近 14 天消耗</h3>
          <Arriving of={spending}>
            {items => (
              <Table className="l-table" heads={["日期", "聊天消耗积分"]}>
                {items.map(({ d, chat = 0 }) => (
                  <tr key={d}>
                    <td>{d}</td>
                    <td>{chat}</td>
                  </tr>
                ))}
              </Table>
            )}
          </Arriving>
        </section>
      </div>
    </>
  );
}
