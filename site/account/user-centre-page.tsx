import { Activity, type ComponentType, useState } from "react";
import { useLocation } from "react-router";
import type { Prop, SiteUser } from "../../contract/online";
import { SignInFirst } from "../controls/outcome";
import { PageTitleRow } from "../controls/page-title";
import { useKept } from "../controls/reader";
import { change, type Store, usePart } from "../controls/store";
import { useLoaded } from "../controls/use-loaded";
import { useSession } from "../requests/session";
import { siteApi } from "../requests/site-api";
import { userCentreTabs } from "./account-labels";
import { AccountTab } from "./account-tab";
import { Figures } from "./figures";
import { GrowthTab } from "./growth-tab";
import { OwnModelsTab } from "./own-models-tab";
import { LogsTab, MedalsTab, NotificationsTab, PropsTab } from "./record-tabs";
import { ReferralTab } from "./referral-tab";
import type { TabParts } from "./tab-parts";
import "./account.css";

type Tab = (typeof userCentreTabs)[number]["key"];

const tabs: Record<Tab, ComponentType<TabParts>> = {
  account: AccountTab,
  logs: LogsTab,
  props: PropsTab,
  medals: MedalsTab,
  notifs: NotificationsTab,
  referral: ReferralTab,
  exp: GrowthTab,
  byok: OwnModelsTab,
};

/** Who the reader is here, what they have, and where it went. */
export function UserCentrePage() {
  const { user } = useSession();
  return (
    <main id="l-main" className="content" lang="zh-Hans" dir="ltr">
      <PageTitleRow>个人中心</PageTitleRow>
      {user ? <UserCentre user={user} /> : <SignInFirst />}
    </main>
  );
}

function UserCentre({ user }: { user: SiteUser }) {
  const [current, choose] = useTab();
  const [opened, setOpened] = useState<Tab[]>([]);
  if (!opened.includes(current)) setOpened([...opened, current]);
  // What lies in the bag is counted once somebody has looked into it.
  const bagOf = opened.includes("props") ? user.id : null;
  const bag = useLoaded(() => siteApi.list<Prop>("/user/props"), bagOf);
  const propCount = bag.value?.reduce((sum, { quantity }) => sum + quantity, 0);
  return (
    <>
      <Figures
        of={{
          积分: user.points.toLocaleString("zh-Hans"),
          紫晶: user.stardust,
          [`等级（EXP ${user.exp}）`]: `Lv.${user.level}`,
          道具总数: propCount || "-",
          "⭐ 星穹（创作收益 · 结算待开放）": ((user.fym ?? 0) / 1000).toFixed(3),
        }}
      />
      <nav className="l-words l-user-tabs" aria-label="个人中心">
        {userCentreTabs.map(({ key, label }) => (
          <button
            type="button"
            key={key}
            ref={key === current ? bringIntoView : undefined}
            className={key === current ? "active" : undefined}
            aria-current={key === current ? "page" : undefined}
            onClick={() => choose(key)}
          >
            {label}
          </button>
        ))}
      </nav>
      {/* What was written in a tab is still there when one comes back to it; what it shows is read anew. */}
      {opened.map(key => {
        const Content = tabs[key];
        return (
          <Activity key={key} mode={key === current ? "visible" : "hidden"}>
            <Content user={user} bag={bag} />
          </Activity>
        );
      })}
    </>
  );
}

/** In a narrow window the row of tabs is wider than the page. */
const bringIntoView = (tab: HTMLElement | null) => tab?.scrollIntoView({ block: "nearest", inline: "nearest" });

/**
 * The address names the tab with which the page begins. From then on the reader chooses, until they come from elsewhere; the
 * way back leads to what they have chosen.
 */
function useTab(): [tab: Tab, choose: (tab: Tab) => void] {
  const { key, search, state } = useLocation();
  const store = useKept<Store<{ at: string; tab: Tab }>>("user centre", () => ({
    state: { at: "", tab: "account" },
    listeners: new Set(),
  }));
  const chosen = usePart(store, state => state);
  const wanted = new URLSearchParams(search).get("tab") ?? (state as { tab?: unknown } | null)?.tab;
  const named = userCentreTabs.find(one => one.key === wanted)?.key ?? "account";
  return [chosen.at === key ? chosen.tab : named, tab => change(store, { at: key, tab })];
}
