import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { EDITING_LEVEL } from "../../contract/member-levels";
import type { ForumPost, OpenedPost } from "../../contract/online";
import { exactTime } from "../../kit/dates";
import { speak } from "../../kit/speak";
import { Missing } from "../controls/arriving";
import { ask, askText, clearLine } from "../controls/ask";
import { useFreeFocus } from "../controls/keep-focus";
import { Outcome, SignInLink } from "../controls/outcome";
import { PageTitleRow } from "../controls/page-title";
import { PersonName } from "../controls/person";
import { Button, Form, TextButton } from "../controls/pieces";
import { useKept, useLastVisit } from "../controls/reader";
import { Time } from "../controls/time";
import { useAction, useTold } from "../controls/use-action";
import { useEdits } from "../controls/use-edits";
import { type Loaded, useLoaded } from "../controls/use-loaded";
import { createPlace, usePlace } from "../controls/use-place";
import { useWriting } from "../controls/use-writing";
import { useSession } from "../requests/session";
import { isOutdated, RequestFailure, siteApi } from "../requests/site-api";
import { usePageName } from "../requests/tab-title";
import { PostFields } from "./compose-form";
import { Notice } from "./notice";

interface PostParts {
  id: string;
  /** What the list already says of it. */
  known?: ForumPost;
  onBack(): void;
  /** It isn't any more what the list says. */
  onChanged(): Promise<unknown>;
}

/** One post, with what others say to it. */
export function PostView({ id, known, onBack, onChanged }: PostParts) {
  const { user } = useSession();
  const path = `/forum/posts/${encodeURIComponent(id)}`;
  const opened = useLoaded(async (before?: OpenedPost) => {
    const answer = await siteApi.get<OpenedPost>(path).catch((error: unknown) => {
      // The list may still lead here.
      if (error instanceof RequestFailure && error.code === 404) void onChanged();
      throw error;
    });
    // Looking again is no further visit to whoever looks.
    const view_count = before?.post.view_count ?? answer.post.view_count;
    return { ...answer, post: { ...answer.post, view_count } };
  }, id);
  const [isEditing, setEditing] = useState(false);
  const post = opened.value?.post;
  const shown = post ?? known;
  usePageName(shown?.title ?? "");
  const title = useFreeFocus(!!shown);
  // Opened from the list, it begins at its top. Whoever comes back to it goes on where they left it.
  useLayoutEffect(() => void scrollTo({ top: 0, behavior: "instant" }), []);
  usePlace(useLastVisit(createPlace), !!post);

  const told = useTold();
  const remove = useAction(async () => {
    if (!(await ask("确认删除该帖子？", "删除"))) return;
    // Also when it was deleted elsewhere before.
    await siteApi.post(`${path}/delete`, {}).finally(onChanged);
    // Whoever is elsewhere by now stays there.
    if (title.current) onBack();
  }, told);
  const unsent = useKept(`report ${id}`, () => ({ text: "" }));
  const report = useAction(async () => {
    const reason = await askText("举报原因（必填，如：内容违规/侵权/广告）", unsent);
    if (!reason?.trim()) return;
    await siteApi.post("/reports", { target_type: "forum", target_id: id, reason, detail: "" });
    clearLine(unsent, reason);
    return "举报已提交，平台将在 24 小时内处理";
  }, told);

  return (
    <article className="l-post">
      <TextButton onClick={onBack}>← 返回论坛</TextButton>
      {shown && (
        <>
          <PageTitleRow ref={title}>
            <span translate="no">{shown.title}</span>
          </PageTitleRow>
          <div className="l-post-by">
            <Byline post={shown} />
            {post && (
              <span>
                {user && (user.is_admin || user.id === post.author_id) && (
                  <TextButton disabled={remove.isBusy} onClick={() => void remove.run()}>
                    删除帖子
                  </TextButton>
                )}
                {user && user.id === post.author_id && user.level >= EDITING_LEVEL && !isEditing && (
                  <TextButton
                    onClick={() => {
                      told.clear();
                      setEditing(true);
                    }}
                  >
                    ✏ 编辑（Lv.41 权益）
                  </TextButton>
                )}
                {user ? (
                  <TextButton disabled={report.isBusy} onClick={() => void report.run()}>
                    举报
                  </TextButton>
                ) : (
                  <SignInLink className="wr-btn text">举报</SignInLink>
                )}
              </span>
            )}
          </div>
        </>
      )}
      <Outcome of={told} />
      <Missing of={opened} />
      {opened.isLoading && <p className="loading">加载中…</p>}
      {post && isEditing ? (
        <PostEditor
          opened={opened}
          post={post}
          onDone={notice => {
            setEditing(false);
            if (!notice) return;
            told.tell({ notice, failure: "" });
            void onChanged();
          }}
        />
      ) : (
        post && (
          <div className="l-post-text" translate="no">
            {post.content}
          </div>
        )
      )}
      {opened.value && <Comments path={path} opened={opened} comments={opened.value.comments} />}
    </article>
  );
}

function Byline({ post }: { post: ForumPost }) {
  return (
    <p>
      <PersonName name={post.author_name} name_effect={post.author_effect || undefined} /> · {post.section_name} ·{" "}
      <Time at={post.created_at}>{exactTime}</Time> · 👁 {post.view_count + 1} · ❤ {post.like_count}
    </p>
  );
}

interface EditorParts {
  opened: Loaded<OpenedPost>;
  post: OpenedPost["post"];
  /** With what there is to tell, or nothing. */
  onDone(notice: string): void;
}

function PostEditor({ opened, post, onDone }: EditorParts) {
  const { fields, isChanged, before, edit, drop } = useEdits(
    { title: post.title, content: post.content, revision: post.revision },
    `edit ${post.id}`,
  );
  const title = useRef<HTMLInputElement>(null);
  useEffect(() => title.current?.focus({ preventScroll: true }), []);
  /** The post has changed elsewhere. The author knows it, and sees the newer text below. */
  const [isTold, setTold] = useState(false);
  const saving = useAction(async () => {
    const { revision } = isTold ? post : before;
    try {
      await siteApi.post("/forum/posts/edit", { id: post.id, ...fields, revision });
    } catch (error) {
      if (isOutdated(error)) {
        await opened.reload();
        setTold(true);
      }
      throw error;
    }
    const saved = { ...fields, revision: revision + 1 };
    drop(saved);
    opened.change(value => ({ ...value, post: { ...value.post, ...saved } }));
    onDone("已保存修改");
  });

  async function cancel(): Promise<void> {
    if (isChanged && !(await ask("对这篇帖子的修改还没有保存。", "舍弃修改"))) return;
    drop(fields);
    onDone("");
  }

  return (
    <>
      <Form className="ui-paper l-compose" onSend={() => saving.run()}>
        <PostFields ref={title} fields={fields} isResting={saving.isBusy} onChange={edit} />
        <Notice of={saving} />
        <div className="ui-actions">
          <Button disabled={saving.isBusy} onClick={() => void cancel()}>
            取消
          </Button>
          <Button type="submit" className="primary" disabled={saving.isBusy}>
            保存修改
          </Button>
        </div>
      </Form>
      {isTold && (
        <div className="l-post-text" translate="no">
          {`${post.title}\n\n${post.content}`}
        </div>
      )}
    </>
  );
}

interface CommentsParts {
  path: string;
  opened: Loaded<OpenedPost>;
  comments: OpenedPost["comments"];
}

function Comments({ path, opened, comments }: CommentsParts) {
  const { user } = useSession();
  const { fields, write, sending } = useWriting(
    { content: "" },
    async words => {
      await siteApi.post(`${path}/comments`, words);
      await opened.reload();
      speak("评论已发表");
    },
    path,
  );
  return (
    <section className="l-post-talk">
      <h2>评论（{comments.length}）</h2>
      <ul>
        {comments.map(({ id, user_name, content }) => (
          <li key={id}>
            <b translate="no">{user_name}</b>
            <p translate="no">{content}</p>
          </li>
        ))}
      </ul>
      {user ? (
        <Form className="l-room-draft" onSend={() => fields.content.trim() && sending.run()}>
          <textarea
            rows={1}
            placeholder="发表评论…"
            aria-label="发表评论"
            value={fields.content}
            onChange={({ target }) => write({ content: target.value })}
          />
          <Button type="submit" disabled={sending.isBusy}>
            发表
          </Button>
        </Form>
      ) : (
        <p>
          <SignInLink>登录后可评论</SignInLink>
        </p>
      )}
      <Notice of={sending} />
    </section>
  );
}
