import type { Ref } from "react";
import type { ForumSection } from "../../contract/online";
import { Button, Form } from "../controls/pieces";
import { useAction } from "../controls/use-action";
import type { Edits } from "../controls/use-edits";
import { siteApi } from "../requests/site-api";
import { Notice } from "./notice";

export const emptyPost = { title: "", content: "" };

export type NewPost = typeof emptyPost & {
  /** It comes back with the words; by itself it doesn't outlast the page. */
  section?: string;
  /** Under which they were sent as they are. The page may have ended before it knew that the post is there. */
  request_id?: string;
};

interface ComposeParts {
  written: Edits<NewPost>;
  sections: ForumSection[];
  /** The section that is marked in the forum, or none. */
  marked: string;
  onSection(id: string): void;
  onPublished(id: string): void;
  /** Leads to the title. */
  ref: Ref<HTMLInputElement>;
}

/** A new post. What is written stays until it stands in the forum. */
export function ComposeForm({
  written: { fields, edit, drop },
  sections,
  marked,
  onSection,
  onPublished,
  ref,
}: ComposeParts) {
  const { title, content } = fields;
  // Whoever reads in another section meanwhile doesn't take the post along.
  const section = fields.section || marked || sections[0]?.id || "";
  const write = (changed: Partial<NewPost>) => {
    const next = { ...fields, section, ...changed };
    edit({ ...changed, section: next.title || next.content ? next.section : undefined, request_id: undefined });
  };
  const publishForumPost = useAction(async () => {
    const { request_id = crypto.randomUUID() } = fields;
    edit({ request_id });
    const post = { section_id: section, title, content, request_id };
    const { id } = await siteApi.post<{ id: string }>("/forum/posts", post);
    drop({ ...fields, request_id }, emptyPost);
    onPublished(id);
  });
  return (
    <Form className="ui-paper l-compose" onSend={() => publishForumPost.run()}>
      <label>
        板块
        <select
          value={section}
          disabled={publishForumPost.isBusy}
          onChange={({ target }) => {
            onSection(target.value);
            write({ section: target.value });
          }}
        >
          {sections.map(({ id, name }) => (
            <option key={id} value={id}>
              {name}
            </option>
          ))}
        </select>
      </label>
      <PostFields ref={ref} fields={fields} isResting={publishForumPost.isBusy} onChange={write} />
      <Notice of={publishForumPost} />
      <Button type="submit" className="primary" disabled={publishForumPost.isBusy}>
        {publishForumPost.isBusy ? "正在处理…" : "发布"}
      </Button>
    </Form>
  );
}

interface FieldParts {
  fields: typeof emptyPost;
  /** What is being sent can be read, and not changed. */
  isResting: boolean;
  onChange(fields: Partial<typeof emptyPost>): void;
  /** Leads to the title. */
  ref: Ref<HTMLInputElement>;
}

export const PostFields = ({ fields, isResting, onChange, ref }: FieldParts) => (
  <>
    <input
      ref={ref}
      className="l-compose-title"
      placeholder="标题"
      aria-label="标题"
      translate="no"
      readOnly={isResting}
      value={fields.title}
      onChange={({ target }) => onChange({ title: target.value })}
    />
    <textarea
      rows={5}
      placeholder="内容"
      aria-label="内容"
      readOnly={isResting}
      value={fields.content}
      onChange={({ target }) => onChange({ content: target.value })}
    />
  </>
);
