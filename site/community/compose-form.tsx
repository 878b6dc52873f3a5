import { useEffect, useRef } from "react";
import type { ForumSection } from "../../contract/online";
import { useAction } from "../controls/use-action";
import { useEdits } from "../controls/use-edits";
import { siteApi } from "../requests/site-api";
import { Notice } from "./notice";

interface ComposeParts {
  sections: ForumSection[];
  section: string;
  onSection(id: string): void;
  onPublished(id: string): void;
}

const empty = { title: "", content: "" };

/** A new post. What is written stays until it stands in the forum. */
export function ComposeForm({ sections, section, onSection, onPublished }: ComposeParts) {
  const { fields, edit, drop } = useEdits(empty, "forum.post");
  const publishing = useAction(async () => {
    const { id } = await siteApi.post<{ id: string }>("/forum/posts", { section_id: section, ...fields });
    drop(fields);
    onPublished(id);
  });
  return (
    <form
      className="l-compose"
      onSubmit={event => {
        event.preventDefault();
        void publishing.run();
      }}
    >
      <label>
        板块
        <select value={section} onChange={({ target }) => onSection(target.value)}>
          {sections.map(({ id, name }) => (
            <option key={id} value={id}>
              {name}
            </option>
          ))}
        </select>
      </label>
      <PostFields fields={fields} isResting={publishing.isBusy} onChange={edit} />
      <Notice of={publishing} />
      <button type="submit" className="wr-btn primary" disabled={publishing.isBusy}>
        {publishing.isBusy ? "正在处理…" : "发布"}
      </button>
    </form>
  );
}

interface FieldParts {
  fields: typeof empty;
  /** What is being sent can be read, and not changed. */
  isResting: boolean;
  onChange(fields: Partial<typeof empty>): void;
}

export function PostFields({ fields, isResting, onChange }: FieldParts) {
  const first = useRef<HTMLInputElement>(null);
  // Each time that the reader opens them.
  useEffect(() => first.current?.focus({ preventScroll: true }), []);
  return (
    <>
      <input
        ref={first}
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
}
