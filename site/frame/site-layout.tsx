import { lazy, type ReactNode, Suspense, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useLocation, useMatch, useNavigate, useNavigationType } from "react-router";
import { speak } from "../../kit/speak";
import { useFreshUser } from "../controls/own-profile";
import { OfReader } from "../controls/reader";
import { RenderErrorBoundary } from "../controls/render-error-boundary";
import { SUPPORT_OPEN } from "../controls/support";
import { useWayBack } from "../controls/way-back";
import { navigationLabel } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { listen } from "../requests/listen";
import { recall, remember } from "../requests/page-memory";
import { pathOf, rememberAuthReturn, signInPath } from "../requests/return-path";
import { useSession } from "../requests/session";
import { switchSite } from "../requests/site-switch";
import { useSiteUi } from "../requests/site-ui";
import { CosmosSurface } from "./cosmos-surface";
import { useAnnouncing, useFrameNews } from "./frame-news";
import { LegalDocumentModal } from "./legal-document-modal";
import { MobileNavigation } from "./mobile-navigation";
import { type FrameDialog, SideBar } from "./side-bar";
import { SupportMascot } from "./support-mascot";
import "./site-layout.css";

/** The frame around every page of the site. Style sheets of authors and pages know it by its classes. */
export function SiteLayout({ children }: { children: ReactNode }) {
  const { user, needsSignIn, putOffSignIn, login, register } = useSession();
  const { lang } = useLanguage();
  const { ui, contact } = useSiteUi();
  const [isFolded, toggleFolded] = useSwitch("bm_side_collapsed", "sidebar-collapsed");
  const [isPictureless, togglePictureless] = useSwitch("bm_noimg", "no-images");
  const [isDrawer, setDrawer] = useDrawerState();
  const [dialog, setDialog] = useState<FrameDialog | null>(null);
  const { announcements, notices, medals } = useFrameNews(user?.id ?? null, isPictureless);
  // The reader may have signed in or out in another tab.
  if (dialog === (user ? "signIn" : "profile")) setDialog(null);
  const isSigningIn = !!useMatch("/auth");
  useAnnouncing((!isSigningIn && announcements.value) || NONE, dialog === "announcements", () => {
    // Nobody has asked for them, so nobody is told when they can't be fetched.
    readNews().then(() => setDialog(open => open ?? "announcements"), console.warn);
  });
  usePlace();
  useFreshUser();
  const isAllowed = useSignInGate();

  const onClose = () => setDialog(null);
  const closeSignIn = () => {
    putOffSignIn();
    if (dialog === "signIn") onClose();
  };

  function open(next: FrameDialog): void {
    setDialog(next);
    if (next === "messages") void notices.reload();
    if (next === "announcements") void announcements.reload();
    // These lead to other pages, which it would cover.
    if (next === "signIn" || next === "profile") setDrawer(false);
  }

  return (
    <CosmosSurface>
      {/* biome-ignore lint/a11y/useValidAnchor: the link alone would move the page, but not what the next key does */}
      <a className="l-skip" href="#l-main" onClick={skipToPage}>
        {navigationLabel("skip", lang)}
      </a>
      <div className="app l-universe-app">
        <SideBar
          ui={ui}
          user={user}
          medals={medals}
          isFolded={isFolded}
          isDrawer={isDrawer}
          isPictureless={isPictureless}
          unread={notices.value?.unread ?? 0}
          onFold={toggleFolded}
          onPictureless={togglePictureless}
          onCloseDrawer={() => setDrawer(false)}
          onOpen={open}
        />
        <div className="main" inert={isDrawer}>
          <PageTop />
          {isAllowed && children}
        </div>
      </div>
      <MobileNavigation />
      <OfReader>
        <RenderErrorBoundary key={dialog} onClose={onClose}>
          <Suspense>
            {dialog === "announcements" && <AnnouncementsDialog announcements={announcements} onClose={onClose} />}
            {dialog === "messages" && <MessagesDialog notices={notices} onClose={onClose} isSignedIn={!!user} />}
            {dialog === "faq" && <FaqDialog onClose={onClose} />}
            {dialog === "profile" && <SettingsModal open onClose={onClose} />}
          </Suspense>
        </RenderErrorBoundary>
      </OfReader>
      {(needsSignIn || dialog === "signIn") && (
        <RenderErrorBoundary onClose={closeSignIn}>
          <Suspense>
            <AuthDialog onLogin={login} onRegister={register} onClose={closeSignIn} />
          </Suspense>
        </RenderErrorBoundary>
      )}
      <SupportMascot ui={ui} contact={contact} />
      <LegalDocumentModal />
    </CosmosSurface>
  );
}

const NONE: never[] = [];

/** Their code comes when one of them is opened. */
const readNews = () => import("./news-dialogs");
const AnnouncementsDialog = lazy(async () => ({ default: (await readNews()).AnnouncementsDialog }));
const MessagesDialog = lazy(async () => ({ default: (await readNews()).MessagesDialog }));
const FaqDialog = lazy(async () => ({ default: (await readNews()).FaqDialog }));
const AuthDialog = lazy(async () => ({ default: (await import("./auth-dialog")).AuthDialog }));
const SettingsModal = lazy(async () => ({ default: (await import("../account/settings-modal")).SettingsModal }));

/** What the reader has switched on for the whole site, perhaps in another tab; the sheets know it by a class of the body. */
function useSwitch(key: string, className: string): [isOn: boolean, toggle: () => void] {
  const [isOn, setOn] = useState(() => recall(key) === "1");
  useEffect(() => {
    const look = () => setOn(recall(key) === "1");
    if (recall(key) === null) remember(key, "0");
    look(); // it may have changed since the page began
    return listen({ storage: look });
  }, [key]);
  useLayoutEffect(() => switchSite(className, isOn), [className, isOn]);
  function toggle(): void {
    remember(key, isOn ? "0" : "1");
    setOn(!isOn);
  }
  return [isOn, toggle];
}

/** Only a narrow window has a drawer. */
function useDrawerState(): [isOpen: boolean, set: (isOpen: boolean) => void] {
  const [isOpen, setOpen] = useState(false);
  useWayBack(isOpen, () => setOpen(false));
  useEffect(() => {
    const close = () => setOpen(false);
    return listen({ mobnav: () => setOpen(true), [SUPPORT_OPEN]: close });
  }, []);
  const { key } = useLocation();
  // biome-ignore lint/correctness/useExhaustiveDependencies: it would cover the page to which a link leads
  useEffect(() => setOpen(false), [key]);
  useEffect(() => listen({ change: () => setOpen(false) }, matchMedia("(max-width: 768px)")), []);
  // The focus goes back before a dialog that was opened from there notes where it was.
  useLayoutEffect(() => {
    const before = document.activeElement as HTMLElement | null;
    return isOpen ? () => before?.focus({ preventScroll: true }) : undefined;
  }, [isOpen]);
  useEffect(() => {
    document.body.style.overflow = isOpen ? "hidden" : "";
  }, [isOpen]);
  return [isOpen, setOpen];
}

/** The sheets know the page by the body's attribute, and the sign-in page leads back to the last one. */
function usePlace(): void {
  const { pathname, search, hash } = useLocation();
  useLayoutEffect(() => {
    document.body.dataset.page = pathname.split("/")[1] || "explore";
  }, [pathname]);
  useEffect(() => {
    if (pathname !== "/auth") rememberAuthReturn(pathOf({ pathname, search, hash }));
  }, [pathname, search, hash]);
}

/**
 * A page that was opened by a link begins at its top, however far down the last one was read, and also when it was open
 * already. Pages that know better come after it and put themselves where they were.
 */
function PageTop() {
  const location = useLocation();
  const type = useNavigationType();
  const last = useRef(location);
  useLayoutEffect(() => {
    const isOther = last.current.pathname !== location.pathname;
    const isSame = pathOf(last.current) === pathOf(location);
    last.current = location;
    if ((isOther || isSame) && type !== "POP") scrollTo({ top: 0, behavior: "instant" });
  }, [location, type]);
  useSpokenName(location.pathname);
  return null;
}

/** A page gives the tab its name when it has come, sometimes in two steps. */
const NAMED_MS = 300;

/** Reads out the name of a page that takes another one's place. The browser itself does so for a new document alone. */
function useSpokenName(pathname: string): void {
  const first = useRef<string | null>(pathname);
  useEffect(() => {
    if (first.current === pathname) return undefined;
    first.current = null;
    let timer = 0;
    const wait = () => {
      clearTimeout(timer);
      timer = window.setTimeout(() => {
        if (!document.documentElement.dataset.pageName && pathname !== "/") return;
        names.disconnect();
        speak(document.title);
      }, NAMED_MS);
    };
    const names = new MutationObserver(wait);
    names.observe(document.head, { subtree: true, childList: true });
    wait();
    return () => {
      clearTimeout(timer);
      names.disconnect();
    };
  }, [pathname]);
}

/** Some pages are for those who have signed in. Others are led to the sign-in, and come back from there. */
function useSignInGate(): boolean {
  const { user } = useSession();
  const location = useLocation();
  const navigate = useNavigate();
  const isAllowed = !!user || !isForUsers(location);
  const path = pathOf(location);
  useEffect(() => {
    // Whoever signs out may be on the way to another page, which isn't drawn yet.
    if (!isAllowed && isForUsers(window.location)) void navigate(signInPath(path), { replace: true });
  }, [isAllowed, path, navigate]);
  return isAllowed;
}

const isForUsers = ({ pathname }: { pathname: string }): boolean => /^\/(?:studio|user|admin)/.test(pathname);

function skipToPage(): void {
  const page = document.querySelector<HTMLElement>("#l-main, .content");
  if (page) page.tabIndex = -1;
  page?.focus();
}
