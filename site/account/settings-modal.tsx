import { Activity, type ComponentType, useState } from "react";
import { useNavigate } from "react-router";
import type { SiteUser } from "../../contract/online";
import { DialogBox } from "../controls/dialog";
import { useOwnProfile } from "../controls/own-profile";
import { TextButton } from "../controls/pieces";
import { useSession } from "../requests/session";
import { settingsTabs } from "./account-labels";
import { useProfileForm } from "./profile-form";
import { LanguagePage, NoticesPage, OwnModelsPage, PreferencesPage } from "./settings-choices";
import { DecorPage } from "./settings-decor";
import { BlacklistPage, FansPage, FollowingPage, OrdersPage, PointsPage, PropsPage } from "./settings-lists";
import { AccountPage, LevelPage, ProfilePage, WalletPage } from "./settings-self";
import type { SettingsParts } from "./tab-parts";
import "./account.css";
import "./settings.css";

type Tab = (typeof settingsTabs)[number]["key"];

const pages: Record<Tab, ComponentType<SettingsParts>> = {
  account: AccountPage,
  level: LevelPage,
  decor: DecorPage,
  wallet: WalletPage,
  profile: ProfilePage,
  following: FollowingPage,
  fans: FansPage,
  orders: OrdersPage,
  points: PointsPage,
  props: PropsPage,
  prefs: PreferencesPage,
  notify: NoticesPage,
  blacklist: BlacklistPage,
  lang: LanguagePage,
  byok: OwnModelsPage,
};

/** What the reader sets for themselves, on the whole site. */
export function SettingsModal({ open, onClose }: { open: boolean; onClose(): void }) {
  const { user } = useSession();
  return open && user ? <Settings user={user} onClose={onClose} /> : null;
}

function Settings({ user, onClose }: { user: SiteUser; onClose(): void }) {
  const { logout } = useSession();
  const navigate = useNavigate();
  const profile = useOwnProfile();
  // Also what was written before the dialog was closed.
  const form = useProfileForm(profile);
  const [current, setCurrent] = useState<Tab>("account");
  const [opened, setOpened] = useState<Tab[]>([]);
  if (!opened.includes(current)) setOpened([...opened, current]);

  function leaveFor(path: string, state?: object): void {
    onClose();
    void navigate(path, { state });
  }

  return (
    <DialogBox className="modal settings-modal" aria-label="设置" onClose={onClose}>
      <div lang="zh-Hans" dir="ltr">
        <nav>
          <h2>设置</h2>
          {settingsTabs.map(({ key, label }) => (
            <button
              type="button"
              key={key}
              aria-current={key === current ? "page" : undefined}
              onClick={() => setCurrent(key)}
            >
              {label}
            </button>
          ))}
          <button type="button" onClick={() => leaveFor("/user", { tab: "referral" })}>
            🔥 有奖邀请
          </button>
          <button
            type="button"
            className="l-leave"
            onClick={() => {
              // First to a page for everybody: this one may lead guests to the sign-in.
              leaveFor("/");
              logout();
            }}
          >
            登出
          </button>
        </nav>
        <TextButton className="l-settings-close" onClick={onClose}>
          关闭
        </TextButton>
        {opened.map(key => {
          const Page = pages[key];
          return (
            <Activity key={key} mode={key === current ? "visible" : "hidden"}>
              <div className="l-pane">
                <Page user={user} profile={profile} form={form} leaveFor={leaveFor} />
              </div>
            </Activity>
          );
        })}
      </div>
    </DialogBox>
  );
}
