import { Activity, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useLocation, useNavigate } from "react-router";
import type { ForumPost, ForumSection } from "../../contract/online";
import { calendarDay } from "../../kit/dates";
import { Arriving } from "../controls/arriving";
import { SignInLink } from "../controls/outcome";
import { PageTitleRow } from "../controls/page-title";
import { PersonName } from "../controls/person";
import { Button, Choices } from "../controls/pieces";
import { useKept } from "../controls/reader";
import { change, type Store, usePart } from "../controls/store";
import { Time } from "../controls/time";
import { useEdits } from "../controls/use-edits";
import { useLoaded } from "../controls/use-loaded";
import { createPlace, usePlace } from "../controls/use-place";
import { useSession } from "../requests/session";
import { siteApi } from "../requests/site-api";
import { usePageName } from "../requests/tab-title";
import type { SocialEntry } from "./chat-rooms";
import { ComposeForm, emptyPost, type NewPost } from "./compose-form";
import { PostView } from "./post-view";
import "./community.css";
import "./forum.css";

type Order = "latest" | "popular";

const orders: [order: Order, label: string][] = [
  ["latest", "最新"],
  ["popular", "热门"],
];

interface View {
  section: string;
  type: Order;
}

/** The posts, or one of them. The way back in the browser leads from a post to the posts. `name` is that of the page. */
export function Forum({ name }: { name: string }) {
  const { user } = useSession();
  const navigate = useNavigate();
  const { search, state }: { search: string; state: SocialEntry | null } = useLocation();
  const opened = new URLSearchParams(search).get("post");
  usePageName(opened ? "" : name);
  const sections = useLoaded(() => siteApi.list<ForumSection>("/forum/sections"), "sections");
  /** What is marked waits while the reader is on another page, as does what they have written there. */
  const view = useKept<Store<View>>("forum", () => ({ state: { section: "", type: "latest" }, listeners: new Set() }));
  const { section, type } = usePart(view, state => state);
  /** Writing in another section marks that one, and the list stays as it is. */
  const [listed, setListed] = useState(section);
  const posts = useLoaded(
    () => siteApi.list<ForumPost>("/forum/posts", { section_id: listed, type, page: 1 }),
    `${listed} ${type}`,
  );
  const written = useEdits<NewPost>(emptyPost, "forum.post");
  const [isWriting, setWriting] = useState<boolean>();
  // Whoever comes back to a post that they haven't sent finds it open.
  if (isWriting === undefined && (written.fields.title || written.fields.content)) setWriting(true);
  const composer = useRef<HTMLButtonElement>(null);
  const title = useRef<HTMLInputElement>(null);
  /** The row that was opened, and those beside it, since it may be gone afterwards. */
  const rows = useRef<(HTMLElement | null | undefined)[]>([]);
  useLayoutEffect(() => {
    // The keyboard, too, goes on where the list was left.
    if (!opened)
      rows.current
        .splice(0)
        .find(one => one?.isConnected)
        ?.focus({ preventScroll: true });
  }, [opened]);

  function show(next: View): void {
    change(view, next);
    setListed(next.section);
  }
  function beginWriting(): void {
    flushSync(() => setWriting(true));
    title.current?.focus({ preventScroll: true });
  }
  /** The list follows to the section that was marked meanwhile. */
  function endWriting(): void {
    setWriting(false);
    setListed(view.state.section);
  }
  function openForumPost(id: string, from: HTMLElement): void {
    const { nextElementSibling: next, previousElementSibling: previous } = from.closest("li") ?? {};
    rows.current = [from, next?.querySelector("button"), previous?.querySelector("button")];
    void navigate(`?post=${encodeURIComponent(id)}`, { state: { ...state, below: "posts" } satisfies SocialEntry });
  }
  /** Who came from elsewhere, such as the sign-in, has no list to go back to. */
  const close = () => void (state?.below === "posts" ? navigate(-1) : navigate("?", { replace: true, state }));
  const renew = () => Promise.all([posts.reload(), sections.reload()]);
  const known = sections.value ?? [];

  return (
    <>
      <Activity mode={opened ? "hidden" : "visible"}>
        <ListPlace isThere={!!posts.value} />
        <div className="l-forum">
          <PageTitleRow>论坛</PageTitleRow>
          <div className="l-forum-bar">
            <div className="l-words">
              <Choices
                of={[["", "全部"], ...known.map(({ id, name, count }) => [id, `${name}（${count}）`] as const)]}
                chosen={section}
                onChoose={section => show({ section, type })}
              />
            </div>
            <div className="l-words">
              <Choices of={orders} chosen={type} onChoose={type => show({ section, type })} />
            </div>
            {user ? (
              <Button
                ref={composer}
                className={isWriting ? "" : "primary"}
                aria-expanded={!!isWriting}
                onClick={isWriting ? endWriting : beginWriting}
              >
                发帖
              </Button>
            ) : (
              <SignInLink className="wr-btn primary">发帖</SignInLink>
            )}
          </div>
          <Activity mode={isWriting ? "visible" : "hidden"}>
            <ComposeForm
              ref={title}
              written={written}
              sections={known}
              marked={section}
              onSection={section => change(view, { section })}
              onPublished={id => {
                const opener = composer.current;
                endWriting();
                void renew();
                // Whoever is elsewhere by now stays there.
                if (opener) openForumPost(id, opener);
              }}
            />
          </Activity>
          <Arriving of={posts}>
            {items =>
              items.length > 0 ? (
                <ul className="l-posts">
                  {items.map(post => (
                    <PostRow key={post.id} post={post} onOpen={openForumPost} />
                  ))}
                </ul>
              ) : (
                <p className="empty">暂无帖子</p>
              )
            }
          </Arriving>
        </div>
      </Activity>
      {opened && (
        <PostView
          key={opened}
          id={opened}
          known={posts.value?.find(({ id }) => id === opened)}
          onBack={close}
          onChanged={renew}
        />
      )}
    </>
  );
}

/** It stands in what is hidden, and notes the place before that goes. */
function ListPlace({ isThere }: { isThere: boolean }) {
  usePlace(useKept("forum.place", createPlace), isThere);
  return null;
}

function PostRow({ post, onOpen }: { post: ForumPost; onOpen(id: string, row: HTMLElement): void }) {
  return (
    <li>
      <button type="button" onClick={({ currentTarget }) => onOpen(post.id, currentTarget)}>
        <b>
          {post.is_highlighted && "📌 "}
          <span translate="no">{post.title}</span>
        </b>
        <span>
          <PersonName name={post.author_name} name_effect={post.author_effect || undefined} /> · {post.section_name} ·{" "}
          <Time at={post.created_at}>{calendarDay}</Time>
        </span>
        <span className="l-seen">
          <span>👁 {post.view_count}</span>
          <span>❤ {post.like_count}</span>
        </span>
      </button>
    </li>
  );
}
