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
import { useSession } from "../requests/session";
import { siteApi } from "../requests/site-api";
import { usePageName } from "../requests/tab-title";
import { ComposeForm, emptyPost, type NewPost } from "./compose-form";
import { PostView } from "./post-view";
import "./community.css";
import "./forum.css";

type Order = "latest" | "popular";

const orders: [order: Order, label: string][] = [
  ["latest", "最新"],
  ["popular", "热门"],
];

const FROM_LIST = "list";

/** The posts, or one of them. The way back in the browser leads from a post to the posts. `name` is that of the page. */
export function Forum({ name }: { name: string }) {
  const { user } = useSession();
  const navigate = useNavigate();
  const { search, state } = useLocation();
  const opened = new URLSearchParams(search).get("post");
  usePageName(opened ? "" : name);
  const sections = useLoaded(() => siteApi.list<ForumSection>("/forum/sections"), "sections");
  /**
   * Which is marked. Writing in another section marks that one, and the list stays as it is. What is written there waits
   * while the reader is on another page, and so does its section.
   */
  const marked = useKept<Store<{ section: string }>>("forum.section", () => ({
    state: { section: "" },
    listeners: new Set(),
  }));
  const section = usePart(marked, state => state.section);
  const [shown, setShown] = useState<{ section: string; type: Order }>({ section, type: "latest" });
  const posts = useLoaded(
    () => siteApi.list<ForumPost>("/forum/posts", { section_id: shown.section, type: shown.type, page: 1 }),
    `${shown.section} ${shown.type}`,
  );
  const written = useEdits<NewPost>(emptyPost, "forum.post");
  const [isWriting, setWriting] = useState<boolean>();
  // Whoever comes back to a post that they haven't sent finds it open.
  if (isWriting === undefined && (written.fields.title || written.fields.content)) setWriting(true);
  const composer = useRef<HTMLButtonElement>(null);
  const title = useRef<HTMLInputElement>(null);
  const place = useRef(0);
  /** The row that was opened, and those beside it, since it may be gone afterwards. */
  const rows = useRef<(HTMLElement | null | undefined)[]>([]);
  useLayoutEffect(() => {
    scrollTo({ top: opened ? 0 : place.current, behavior: "instant" });
    // The keyboard, too, goes on where the list was left.
    if (!opened) rows.current.find(one => one?.isConnected)?.focus({ preventScroll: true });
  }, [opened]);

  function show(section: string, type: Order): void {
    change(marked, { section });
    setShown({ section, type });
  }
  function beginWriting(): void {
    flushSync(() => setWriting(true));
    title.current?.focus({ preventScroll: true });
  }
  /** The list follows to the section that was marked meanwhile. */
  function endWriting(): void {
    setWriting(false);
    setShown({ section, type: shown.type });
  }
  function openForumPost(id: string, from: HTMLElement | null): void {
    place.current = scrollY;
    const { nextElementSibling: next, previousElementSibling: previous } = from?.closest("li") ?? {};
    rows.current = [from, next?.querySelector("button"), previous?.querySelector("button")];
    void navigate(`?post=${encodeURIComponent(id)}`, { state: FROM_LIST });
  }
  /** Who came from elsewhere, such as the sign-in, has no list to go back to. */
  const close = () => void (state === FROM_LIST ? navigate(-1) : navigate("?", { replace: true }));
  const renew = () => Promise.all([posts.reload(), sections.reload()]);
  const known = sections.value ?? [];

  return (
    <>
      <Activity mode={opened ? "hidden" : "visible"}>
        <div className="l-forum">
          <PageTitleRow>论坛</PageTitleRow>
          <div className="l-forum-bar">
            <div className="l-words">
              <Choices
                of={[["", "全部"], ...known.map(({ id, name, count }) => [id, `${name}（${count}）`] as const)]}
                chosen={section}
                onChoose={section => show(section, shown.type)}
              />
            </div>
            <div className="l-words">
              <Choices of={orders} chosen={shown.type} onChoose={type => show(section, type)} />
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
              onSection={section => change(marked, { section })}
              onPublished={id => {
                endWriting();
                void renew();
                openForumPost(id, composer.current);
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
