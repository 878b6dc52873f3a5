import { type ReactNode, useRef, useState } from "react";
import { Link } from "react-router";
import type { CommentReply, WorldComment } from "../../contract/online";
import { exactTime } from "../../kit/dates";
import { speak } from "../../kit/speak";
import { ask } from "../controls/ask";
import { Failure, Outcome } from "../controls/outcome";
import { Avatar } from "../controls/person";
import { Button, Form, TextButton, TextLink } from "../controls/pieces";
import { Time } from "../controls/time";
import { type Told, useAction, useTold } from "../controls/use-action";
import { useWriting } from "../controls/use-writing";
import { siteApi } from "../requests/site-api";

interface CommentsParts {
  world: string;
  /** Absent until they have come. */
  comments?: WorldComment[];
  isSignedIn: boolean;
  /** The sign-in, which leads back here. */
  signIn: string;
  onChanged(): Promise<unknown>;
}

/** What readers say of a world, and to each other. */
export function WorldComments({ world, comments, isSignedIn, signIn, onChanged }: CommentsParts) {
  const told = useTold();
  const onSent = async () => {
    await onChanged();
    speak("评论已发表");
  };
  const [target, setTarget] = useState<Target>();
  const isTarget = ({ id }: WorldComment) => id === target?.comment.id;
  const shown = comments && withTarget(comments, target);
  const close = (id: string) => setTarget(current => (current?.comment.id === id ? undefined : current));
  const remove = useAction(async (id: string) => {
    if (!(await ask("确认删除该评论？", "删除"))) return;
    await siteApi.post("/comments/delete", { id });
    close(id);
    await onChanged();
  }, told);
  const removal = ({ id, can_delete }: CommentReply) =>
    can_delete && (
      <TextButton disabled={remove.isBusy} onClick={() => void remove.run(id)}>
        删除
      </TextButton>
    );

  return (
    <>
      {isSignedIn ? (
        <CommentForm {...{ world, told, onSent }} />
      ) : (
        <p className="l-invitation">
          请 <Link to={signIn}>登录</Link> 后发表评论
        </p>
      )}
      <Outcome of={remove} />
      {comments?.length === 0 && <p className="empty">暂无评论</p>}
      <ul>
        {shown?.map((comment, place) => (
          <li key={comment.id} className="l-comment">
            <Avatar avatar={comment.is_anonymous ? "匿" : Array.from(comment.user_name ?? "?")[0]} size={46} />
            <div>
              <Said comment={comment}>{comment.rating > 0 && <span>⭐ {comment.rating}</span>}</Said>
              <div className="ui-actions">
                {isSignedIn ? (
                  <TextButton
                    aria-expanded={isTarget(comment)}
                    onClick={() => (isTarget(comment) ? close(comment.id) : setTarget({ comment, place }))}
                  >
                    回复
                  </TextButton>
                ) : (
                  <TextLink to={signIn}>回复</TextLink>
                )}
                {removal(comment)}
              </div>
              {isTarget(comment) && <ReplyForm {...{ world, told, onSent, comment }} close={() => close(comment.id)} />}
              {comment.replies.map(one => (
                <div key={one.id} className="l-replied">
                  <Said comment={one}>{removal(one)}</Said>
                </div>
              ))}
            </div>
          </li>
        ))}
      </ul>
    </>
  );
}

/** The comment that is answered. */
interface Target {
  comment: WorldComment;
  place: number;
}

/** Whoever writes an answer goes on there when somebody deletes the comment. */
function withTarget(comments: WorldComment[], target?: Target): WorldComment[] {
  if (!target || comments.some(({ id }) => id === target.comment.id)) return comments;
  return [...comments.slice(0, target.place), target.comment, ...comments.slice(target.place)];
}

interface FormParts {
  world: string;
  told: Told;
  onSent(): Promise<unknown>;
}

interface ReplyParts extends FormParts {
  comment: WorldComment;
  close(): void;
}

/** Each comment has a reply of its own, or half a sentence for one person would stand under another's. */
function ReplyForm({ world, told, onSent, comment, close }: ReplyParts) {
  const field = useRef<HTMLTextAreaElement>(null);
  const { fields, write, sending } = useWriting(
    { content: "" },
    async words => {
      await siteApi.post("/apps/comments", { app_id: world, ...words, parent_id: comment.id });
      // Whoever writes the next one already goes on.
      if (!field.current?.value) {
        leave(field.current?.form);
        close();
      }
      await onSent();
    },
    `reply ${comment.id}`,
    told,
  );
  return (
    <Form className="l-reply" onSend={() => fields.content.trim() && sending.run()}>
      <textarea
        ref={field}
        // biome-ignore lint/a11y/noAutofocus: the reader has just asked for it
        autoFocus
        rows={1}
        placeholder={`回复 ${nameOf(comment)}`}
        aria-label={`回复 ${nameOf(comment)}`}
        value={fields.content}
        onChange={({ target }) => write({ content: target.value })}
      />
      <Button type="submit" className="small" disabled={sending.isBusy}>
        回复
      </Button>
      <small className="l-muted">回复会显示你的名字</small>
      {sending.failure && <Failure text={sending.failure} />}
    </Form>
  );
}

/** After the form comes the button that deletes an answer. */
function leave(form?: HTMLFormElement | null): void {
  const { activeElement, body } = document;
  if (activeElement === body || form?.contains(activeElement))
    form?.parentElement?.querySelector<HTMLElement>("[aria-expanded]")?.focus();
}

const nameOf = ({ is_anonymous, user_name }: CommentReply): string => (is_anonymous ? "匿名用户" : (user_name ?? ""));

const Said = ({ comment, children }: { comment: CommentReply; children: ReactNode }) => (
  <>
    <p className="l-by">
      <b translate="no">{nameOf(comment)}</b>
      {children}
      <Time at={comment.created_at}>{exactTime}</Time>
    </p>
    <p className="l-said" translate="no">
      {comment.content}
    </p>
  </>
);

const ratings = [2, 4, 6, 8, 10];

/** Whoever wants to bear no name bears none in the next comment either. */
type OwnComment = { content: string; rating: number; is_anonymous?: boolean };

function CommentForm({ world, told, onSent }: FormParts) {
  const { fields, write, sending } = useWriting<OwnComment>(
    { content: "", rating: 0 },
    async fields => {
      await siteApi.post("/apps/comments", { app_id: world, is_anonymous: false, ...fields });
      await onSent();
    },
    `comment ${world}`,
    told,
  );
  return (
    <Form className="ui-paper l-write-comment" onSend={() => fields.content.trim() && sending.run()}>
      <div className="l-rate">
        <span>评分：</span>
        {ratings.map(rating => (
          <button
            key={rating}
            type="button"
            aria-pressed={rating === fields.rating}
            aria-label={`${rating} 分`}
            onClick={() => write({ rating })}
          >
            {rating}
          </button>
        ))}
        {fields.rating > 0 && <span>已选 {fields.rating} 分</span>}
        <label>
          <input
            type="checkbox"
            checked={!!fields.is_anonymous}
            onChange={({ target }) => write({ is_anonymous: target.checked })}
          />
          匿名
        </label>
      </div>
      <textarea
        rows={1}
        placeholder="友善评论，理性交流"
        aria-label="评论"
        value={fields.content}
        onChange={({ target }) => write({ content: target.value })}
      />
      <Button type="submit" disabled={sending.isBusy}>
        发表
      </Button>
      {sending.failure && <Failure text={sending.failure} />}
    </Form>
  );
}
