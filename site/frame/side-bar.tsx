import { type ReactNode, useEffect, useEffectEvent, useId, useRef } from "react";
import { Link } from "react-router";
import type { Medal, SiteUser } from "../../contract/online";
import { CosmicIcon, CosmicMark } from "../controls/cosmic-icon";
import { controlsIn, stayWithin } from "../controls/dialog";
import { LanguagePicker } from "../controls/language-picker";
import { MotionToggle } from "../controls/motion-toggle";
import { Avatar, PersonName, TitleChip } from "../controls/person";
import { Button } from "../controls/pieces";
import { withColon } from "../languages/languages";
import { useLanguage } from "../languages/use-language";
import { listen } from "../requests/listen";
import type { WholeSiteUi } from "../requests/site-ui";
import { InstallButton } from "./install-button";
import { SiteNavigation } from "./site-navigation";
import { HelpFeedbackButton } from "./support-mascot";

export type FrameDialog = "announcements" | "messages" | "faq" | "profile" | "signIn";

interface SideBarParts {
  ui: WholeSiteUi;
  user: SiteUser | null;
  /** The medals that the reader wears. */
  medals: Medal[];
  unread: number;
  isFolded: boolean;
  onFold(): void;
  /** In a narrow window it lies over the page, as a drawer. */
  isDrawer: boolean;
  onCloseDrawer(): void;
  isPictureless: boolean;
  onPictureless(): void;
  onOpen(dialog: FrameDialog): void;
}

export function SideBar(parts: SideBarParts) {
  const { ui, user, isDrawer, onCloseDrawer, isFolded, onFold } = parts;
  const { t } = useLanguage();
  const bar = useDrawer(isDrawer, onCloseDrawer);
  return (
    <>
      {isDrawer && <div className="l-drawer-mask" aria-hidden="true" onClick={onCloseDrawer} />}
      <aside
        ref={bar}
        className={`sidebar${isDrawer ? " mobile-open" : ""}`}
        aria-label={t("frame.side")}
        // Whoever presses beside its buttons can still close it by key.
        {...(isDrawer && { role: "dialog", "aria-modal": true, tabIndex: -1 })}
      >
        <button type="button" className="l-drawer-close" aria-label={t("frame.close")} onClick={onCloseDrawer}>
          <CosmicIcon name="close" />
        </button>
        <ToolButton
          className="l-side-fold"
          name={t(isFolded ? "frame.unfold" : "frame.fold")}
          icon={isFolded ? "expand" : "collapse"}
          onClick={onFold}
        />
        <Link className="brand" to="/" title={t("explore")} aria-label={t("frame.home")} onClick={onCloseDrawer}>
          <Logo ui={ui} />
          <span>
            <b>澜庭汐屿</b>
            <small>{t("frame.motto")}</small>
          </span>
        </Link>
        <SiteNavigation
          isAdmin={!!user?.is_admin}
          onNavigate={onCloseDrawer}
          renderIcon={key => <NavigationIcon name={key} picture={ui.iconImgs[key]} />}
        />
        <Tools {...parts} />
        <div className="l-side-user">
          {user ? <UserCard {...parts} user={user} /> : <SignInButton {...parts} />}
          <div className="l-side-foot">
            <InstallButton />
            <MotionToggle sidebar />
            <HelpFeedbackButton />
          </div>
        </div>
      </aside>
    </>
  );
}

/** While it is a drawer, the focus stays in it. */
function useDrawer(isOpen: boolean, onClose: () => void) {
  const bar = useRef<HTMLElement>(null);
  const close = useEffectEvent(onClose);
  useEffect(() => {
    if (!isOpen || !bar.current) return;
    const drawer = bar.current;
    const frame = requestAnimationFrame(() => controlsIn(drawer)[0]?.focus());
    const heed = (event: KeyboardEvent) => {
      if (event.key === "Escape") close();
      stayWithin(drawer, event);
    };
    const leave = listen({ keydown: heed }, drawer);
    return () => {
      cancelAnimationFrame(frame);
      leave();
    };
  }, [isOpen]);
  return bar;
}

const Logo = ({ ui: { logo } }: { ui: WholeSiteUi }) =>
  logo.type === "image" && logo.url ? <img src={logo.url} alt="澜庭汐屿" width="34" height="34" /> : <CosmicMark />;

const NavigationIcon = ({ name, picture }: { name: string; picture?: string }) =>
  picture ? <img src={picture} alt="" width="22" height="22" /> : <CosmicIcon name={name} />;

interface ToolParts {
  name: string;
  icon: string;
  className?: string;
  isPressed?: boolean;
  /** The id of what is said besides the name. */
  description?: string;
  children?: ReactNode;
  onClick(): void;
}

const ToolButton = ({ name, icon, className, isPressed, description, children, onClick }: ToolParts) => (
  <button
    type="button"
    className={className}
    title={name}
    aria-label={name}
    aria-pressed={isPressed}
    aria-describedby={description}
    onClick={onClick}
  >
    <CosmicIcon name={icon} size={18} />
    {children}
  </button>
);

function Tools({ unread, isPictureless, onPictureless, onOpen }: SideBarParts) {
  const { t } = useLanguage();
  const unreadId = useId();
  return (
    <div className="l-side-tools">
      <ToolButton name={t("announce")} icon="announce" onClick={() => onOpen("announcements")} />
      <ToolButton
        name={t("message")}
        icon="message"
        description={unread > 0 ? unreadId : undefined}
        onClick={() => onOpen("messages")}
      >
        {unread > 0 && (
          <>
            <b className="badge">{unread}</b>
            <span className="ui-hidden" id={unreadId}>{`${unread} ${t("frame.unread")}`}</span>
          </>
        )}
      </ToolButton>
      <ToolButton name={t("faq")} icon="faq" onClick={() => onOpen("faq")} />
      <LanguagePicker compact />
      <ToolButton name={t("noImage")} icon="noimg" isPressed={isPictureless} onClick={onPictureless} />
    </div>
  );
}

function SignInButton({ onOpen }: SideBarParts) {
  const { t } = useLanguage();
  return (
    <Button className="l-signin" onClick={() => onOpen("signIn")}>
      <CosmicIcon name="user" size={17} />
      {t("login")}
    </Button>
  );
}

const MEDALS = ["🥇", "🥈", "🥉"];

function UserCard({ user, medals, onOpen }: SideBarParts & { user: SiteUser }) {
  const { lang, t } = useLanguage();
  return (
    <button
      type="button"
      className="l-user-card"
      title={t("frame.profile")}
      aria-label={t("frame.open_profile")}
      onClick={() => onOpen("profile")}
    >
      <Avatar avatar={user.avatar} frame={user.frame_key} size={46} />
      <span className="l-user-text">
        <TitleChip titleKey={user.title_key} tip={t("frame.title")} />
        <span>
          <PersonName name={user.name} name_effect={user.name_effect} />
          {user.is_minor && " 🛡️"}
        </span>
      </span>
      <span className="l-user-foot">
        <span>Lv.{user.level}</span>
        <span className="l-medals">
          {medals.map(({ medal_key, name, desc, def_level = 1 }) => (
            <span key={medal_key} title={`${name}：${desc}`}>
              {MEDALS[def_level - 1] ?? "🏅"}
            </span>
          ))}
        </span>
        <span>
          {withColon(t("points"), lang)}
          {user.points.toLocaleString(lang)}
        </span>
      </span>
      {user.is_minor && <small>{t("minor")}</small>}
    </button>
  );
}
