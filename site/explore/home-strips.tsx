import type { ReactNode } from "react";
import { Link } from "react-router";
import type { Announcement, Experience, UserSettings, WorldSummary } from "../../contract/online";
import { legalDocuments, openLegalDocument } from "../controls/legal";
import { TextLink } from "../controls/pieces";
import { useLoaded } from "../controls/use-loaded";
import { postExperienceEvent } from "../requests/experiences";
import { recall, remember } from "../requests/page-memory";
import { useSession } from "../requests/session";
import { siteApi } from "../requests/site-api";
import { defaultSiteUi, useSiteUi } from "../requests/site-ui";
import { WorldCard } from "../worlds/world-card";
import { WorldIcon } from "../worlds/world-icon";

interface WeeklyPicks {
  apps: WorldSummary[];
  is_current: boolean;
  week: string;
}

const MOST = 3;

/** What stands between the map and the list of worlds. Whatever doesn't come isn't missed. */
export function useHomeStrips() {
  const checkin = useCheckin();
  const recent = useLoaded(() => siteApi.list<Experience>("/experiences/recent"), "recent", {
    keptAs: "explore.recent",
  });
  const announcements = useLoaded(
    async () => (await siteApi.list<Announcement>("/system/announcements")).slice(0, MOST),
    "announcements",
    { keptAs: "explore.announcements", isReadOnce: true },
  );
  const weekly = useLoaded(() => siteApi.get<WeeklyPicks>("/explore/weekly"), "weekly", {
    keptAs: "explore.weekly",
  });
  const waiting = [checkin, recent, announcements, weekly].findIndex(({ isLoading }) => isLoading);
  const areComplete = waiting < 0;
  // One after the other, or a late one would push down those that somebody reads.
  const isNext = (place: number) => areComplete || place < waiting;
  const strips: ReactNode = (
    <div className="l-strips" aria-busy={!areComplete}>
      {isNext(0) && checkin.value && <CheckinNudge onClose={checkin.dismiss} />}
      {isNext(1) && !!recent.value?.length && <ContinueStrip items={recent.value} />}
      {isNext(2) && !!announcements.value?.length && <Announcements items={announcements.value} />}
      {isNext(3) && !!weekly.value?.apps?.length && <Weekly picks={weekly.value} />}
    </div>
  );
  return { strips, areComplete };
}

/** Whether the reader may still check in today, and wants to hear of it. */
function useCheckin() {
  const { user } = useSession();
  const key = `ltxy-checkin-dismissed-${user?.id}`;
  const today = new Date().toDateString();
  const checkin = useLoaded(
    async () => {
      const [settings, calendar] = await Promise.all([
        siteApi.get<UserSettings>("/user/settings").catch(() => null),
        siteApi.get<{ can_today?: boolean }>("/user/checkin/calendar").catch(() => null),
      ]);
      return settings?.prefs?.sign_remind !== false && !!calendar?.can_today;
    },
    user && recall(key) !== today ? user.id : null,
    { keptAs: "explore.checkin" },
  );
  return {
    ...checkin,
    dismiss() {
      remember(key, today);
      checkin.change(() => false);
    },
  };
}

export const CheckinNudge = ({ onClose }: { onClose(): void }) => (
  <aside className="l-nudge" aria-label="今日签到提醒">
    <WorldIcon name="spark" />
    <p>今日签到可领取积分与抽奖机会。</p>
    <TextLink to="/checkin">去签到</TextLink>
    <button type="button" aria-label="忽略本次签到提醒" onClick={onClose}>
      ×
    </button>
  </aside>
);

const modes = { chat: "汐屿聊天", story: "作品故事" };

export const ContinueStrip = ({ items }: { items: Experience[] }) => (
  <section className="l-continue">
    <h2>继续上次的体验</h2>
    <div>
      {items
        .filter(({ mode }) => Object.hasOwn(modes, mode))
        .slice(0, MOST)
        .map(({ id, mode, url, title, detail }) => (
          <Link key={id} to={url} onClick={() => postExperienceEvent(mode, "resume", id)}>
            <small>{modes[mode]}</small>
            <b translate="no">{title}</b>
            <span className="l-muted" translate="no">
              {detail}
            </span>
            <WorldIcon name="arrow" />
          </Link>
        ))}
    </div>
  </section>
);

const Announcements = ({ items }: { items: Announcement[] }) => (
  <div className="l-announce l-words">
    {items.map(({ id, title }) => (
      <Link key={id} to="/forum" translate="no">
        {title}
      </Link>
    ))}
  </div>
);

const Weekly = ({ picks: { apps, is_current, week } }: { picks: WeeklyPicks }) => (
  <section className="weekly" id="l-discover" aria-label="每周推荐">
    <header>
      <span className="l-badge">每周精选</span>
      <h2>值得进入的世界</h2>
      <p>
        {is_current ? "本期精选 · " : "最近更新 · "}
        {week}
      </p>
    </header>
    <div className="l-weekly">
      {apps.slice(0, MOST).map((app, place) => (
        <WorldCard key={app.id} app={app} rank={place} />
      ))}
    </div>
  </section>
);

/** Who keeps the site, and by which rules. */
export function Colophon() {
  const { extras, icp, police, licenses } = useSiteUi().ui;
  return (
    <footer className="l-colophon">
      <p>✦ {extras.heroKicker || defaultSiteUi.extras.heroKicker} ✦</p>
      <p>{extras.footerLine || defaultSiteUi.extras.footerLine}</p>
      <p>
        平台法律条款：
        {legalDocuments.map(({ key, title }, place) => (
          <span key={key}>
            {place > 0 && "｜"}
            <button type="button" onClick={() => openLegalDocument(key)}>
              {title.replace("澜庭汐屿 ", "")}
            </button>
          </span>
        ))}
        ｜ 投诉举报：站内「帮助与反馈」
      </p>
      {(icp || police || licenses) && (
        <p>
          {icp && `ICP备案号：${icp}　`}
          {police && `公安备案号：${police}　`}
          {licenses && `资质：${licenses}`}
        </p>
      )}
    </footer>
  );
}
