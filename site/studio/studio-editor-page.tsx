import { useParams } from "react-router";
import { ButtonLink } from "../controls/pieces";
import { useKept } from "../controls/reader";
import { useLoaded } from "../controls/use-loaded";
import { useSession } from "../requests/session";
import { onceOthersLeave } from "./kept-drafts";
import { meetOthers, offerLeft, openEditor, reopen, type WorkEditor } from "./work-editor";
import { WorkEditorView } from "./work-editor-view";

/** The editor of one work, at "/studio/" and the work's id. */
export function StudioEditorPage() {
  const { id = "" } = useParams();
  return <Editor key={id} id={id} />;
}

function Editor({ id }: { id: string }) {
  const userId = useSession().user?.id ?? "guest";
  /** Each work that was opened, by its own id and that of its book. */
  const editors = useKept("studio-editors", () => new Map<string, WorkEditor>());
  const editor = useLoaded(
    async () => {
      const before = editors.get(id);
      const editor = before ? await reopen(before) : await openEditor(userId, id);
      editors.set(id, editor).set(editor.id, editor);
      void onceOthersLeave(userId, editor.id, () => meetOthers(editor));
      await offerLeft(editor);
      return editor;
    },
    id,
    { isReadOnce: true, unexplained: "作品加载失败，请返回列表重试" },
  );

  if (editor.value) return <WorkEditorView editor={editor.value} />;
  if (!editor.failure) return <p className="loading">加载中…</p>;
  return (
    <main id="l-main" className="wr-empty" lang="zh-Hans" dir="ltr">
      <p role="alert">{editor.failure}</p>
      <ButtonLink to="/studio">返回作品列表</ButtonLink>
    </main>
  );
}
