/*
 * How a page is added
 *
 * 1. Write it as a component in the folder of its area (`explore`, `characters`, `account`, `community`, `workshop`,
 *    `console`; see docs/architecture.md), with its sheet beside it: `import "./forum.css"`.
 * 2. Put it into the table below. It is fetched when it is opened.
 *
 * What a page draws is `<main id="l-main" className="content …">`. It begins with a `<PageTitleRow>` or has a
 * `<MobileNavButton>` in its own head, or nobody with a narrow window finds the navigation. The window scrolls, not the
 * page. A page that speaks Chinese only says so on its `main`: `lang="zh-Hans" dir="ltr"`.
 *
 * A page says what it loads and what its buttons do, and nothing else:
 *
 *     const posts = useLoaded(() => siteApi.get<Posts>("/forum/posts", { section, page }), section, { part: page });
 *     const remove = useAction(async (id: string) => {
 *       await siteApi.post("/forum/posts/delete", { id });
 *       await posts.reload();
 *       return "已删除。";
 *     });
 *
 *     <Outcome of={remove} />
 *     <Arriving of={posts}>{({ items }) => items.map(post => …)}</Arriving>
 *     <ActionButton action={() => siteApi.post("/forum/like", { id })}>喜欢</ActionButton>
 *
 * `useWriting` is for what is written and sent, `useKept` for what the page finds again when one comes back, `useSession`
 * for who reads, `Time` for a moment. Everything begins anew for another reader; a dialog that stands outside the page
 * needs an `OfReader` around it. What only one home of the page has is in `useHost`. All of them lie in `controls` and
 * `requests`.
 *
 * When a pressed control closes or goes, `keepFocus` gives the focus to the nearest one. Only a page that leads elsewhere, as
 * to the top of a new list, moves it itself.
 *
 * Whoever must sign in first is led there and back: `Outcome`, `Arriving` and `ActionButton` make a link of "请先登录", and
 * `signInPath` gives its address. When a session ends by itself, the frame opens the sign-in over the page, which stays as
 * it is. `openSupport` and `openLegalDocument` open the help and the site's documents from anywhere.
 *
 * Sheets read `--ui-*` alone. `assets/interface.css` has the tokens, lamplit paper (`ui-paper`), buttons (`wr-btn`), fields
 * (`ui-field`, `ui-sheet`, `ui-tick`), `wr-tabs`, `ui-line`, `ui-pager`, `of-status`, `ui-tide`, `ui-error`, `wr-empty` and
 * dialogs. What is drawn again and again is a component in `controls`: `Button`, `TextButton`, `ButtonLink`, `TextLink`,
 * `Form`, `Tick`, `Choices`, `Table`, `PageTurner`, `Dialog`.
 * Further pieces for every page of the site:
 *
 *     site.css           content, page-title-row, l-words, l-figures, l-staff, l-info, loading, empty, --site-dial
 *     person.css         avatar with rank-ava, rank-title-chip, fx-name
 *     world-card.css     l-world-grid, l-world-card, l-world-cover
 *
 * Text over the open sky (explore's first screen, sign-in) raises `--ui-ink-3` to `--ui-ink-2`.
 */
import type { ComponentType } from "react";
import type { WorkKind } from "../../contract/works";

export interface SitePage {
  /** As the router reads it: `:id` is one segment, which the page takes from `useParams`. */
  path: string;
  /** What the browser's tab says: a key of the dictionary, or Chinese on a page that isn't translated. Empty, the page says it. */
  title: string;
  /** Fetches the page when it is opened, and when the pointer comes near a link to it. */
  load(): Promise<ComponentType>;
}

const catalogue = (kind: WorkKind) => async () => {
  const { IpCatalogPage } = await import("../workshop/catalogue-page");
  return () => <IpCatalogPage kind={kind} />;
};
const work = (kind: WorkKind) => async () => {
  const { IpWorkPage } = await import("../workshop/work-page");
  return () => <IpWorkPage kind={kind} />;
};

/**
 * Every page of the site:
 *
 *     load: async () => (await import("../community/forum-page")).ForumPage
 *
 * and where it takes properties:
 *
 *     load: async () => {
 *       const { IpCatalogPage } = await import("../workshop/catalogue-page");
 *       return () => <IpCatalogPage kind="comic" />;
 *     }
 */
export const pages: SitePage[] = [
  { path: "/", title: "", load: async () => (await import("../explore/explore-page")).ExplorePage },
  { path: "/app/:id", title: "", load: async () => (await import("../explore/world-title-page")).WorldTitlePage },
  { path: "/play/:id", title: "", load: async () => (await import("../play/play-page")).PlayPage },
  { path: "/studio/*", title: "create", load: async () => (await import("../studio/studio-routes")).default },
  { path: "/user", title: "user", load: async () => (await import("../account/user-centre-page")).UserCentrePage },
  {
    path: "/checkin",
    title: "checkin",
    load: async () => (await import("../account/checkin-page")).CheckinLotteryPage,
  },
  { path: "/social", title: "", load: async () => (await import("../community/social-page")).SocialPage },
  {
    path: "/chat",
    title: "聊天室",
    load: async () => (await import("../community/chat-rooms-page")).ChatRoomsPage,
  },
  {
    path: "/xiyu",
    title: "xiyu",
    load: async () => (await import("../characters/character-chat-page")).CharacterChatPage,
  },
  { path: "/stories", title: "novels", load: catalogue("novel") },
  { path: "/stories/:id", title: "", load: work("novel") },
  { path: "/comics", title: "comics", load: catalogue("comic") },
  { path: "/comics/:id", title: "", load: work("comic") },
  { path: "/dramas", title: "motionComics", load: catalogue("motion_comic") },
  { path: "/dramas/:id", title: "", load: work("motion_comic") },
  {
    path: "/workshop",
    title: "",
    load: async () => (await import("../workshop/workshop-page")).WorkshopRoute,
  },
  {
    path: "/workshop/reviews",
    title: "ip.action.review",
    load: async () => (await import("../workshop/review-console")).IpReviewConsole,
  },
  {
    path: "/user/:id",
    title: "",
    load: async () => (await import("../community/public-profile-page")).PublicProfilePage,
  },
  { path: "/forum", title: "", load: async () => (await import("../community/forum-page")).ForumPage },
  {
    path: "/admin",
    title: "admin",
    load: async () => (await import("../console/admin-console-page")).AdminConsolePage,
  },
  { path: "/auth", title: "login", load: async () => (await import("../frame/auth-page")).AuthPage },
];
