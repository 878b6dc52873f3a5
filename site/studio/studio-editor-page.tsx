import { useLayoutEffect, useState } from "react";
import { useParams } from "react-router";
import type { DraftView } from "../../contract/studio";
import { useSession } from "../requests/session";
import { siteApi } from "../requests/site-api";
import { readDraft } from "./kept-drafts";
import { createEditor, type WorkEditor } from "./work-editor";
import { WorkEditorView } from "./work-editor-view";

/** The desk for one work, at "/studio/" and the work's id. */
export function StudioEditorPage() {
  const { id = "" } = useParams();
  return <Desk key={id} id={id} />;
}

function Desk({ id }: { id: string }) {
  const userId = useSession().user?.id ?? "guest";
  const [editor, setEditor] = useState<WorkEditor | null>(null);
  const [failure, setFailure] = useState("");
  useLayoutEffect(() => {
    let isHere = true;
    Promise.all([siteApi.get<DraftView>(`/my/apps/${id}`), readDraft(userId, id)]).then(
      ([work, kept]) => isHere && setEditor(createEditor(userId, work, kept)),
      error => isHere && setFailure((error instanceof Error && error.message) || "作品加载失败，请返回列表重试"),
    );
    return () => {
      isHere = false;
    };
  }, [id, userId]);

  if (editor) return <WorkEditorView editor={editor} />;
  if (!failure) return <p className="loading">加载中…</p>;
  return (
    <main className="wr-empty">
      <p role="alert">{failure}</p>
      <a className="l-btn" href="/studio">
        返回作品列表
      </a>
    </main>
  );
}
