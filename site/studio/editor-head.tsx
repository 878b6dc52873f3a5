import { useEffect, useRef, useState } from "react";
import { askText } from "../controls/ask";
import { FileButton } from "../controls/file-button";
import { useFreeFocus } from "../controls/keep-focus";
import { MobileNavButton } from "../controls/page-title";
import { Button, TextButton } from "../controls/pieces";
import { type Application, useHost } from "../requests/host";
import { listen } from "../requests/listen";
import { siteApi } from "../requests/site-api";
import { useEditor, useWork } from "./editor-context";
import { Guide, Share } from "./publishing";
import { isDirty, lacksPrompt, saveWork, setAppField, tellFailure, type WorkEditor } from "./work-editor";
import { exportWorkConfig, importWorkConfigFile } from "./work-files";

interface HeadParts {
  onLeave(): void;
  onPreview(): void;
  onPublish(): void;
}

/** What can be done with the work as a whole. */
export function EditorHead({ onLeave, onPreview, onPublish }: HeadParts) {
  const editor = useEditor();
  const name = useWork(({ app }) => app.name);
  const status = useWork(({ app }) => app.status);
  const isNext = useWork(state => !lacksPrompt(state) && (state.app.status === "draft" || isDirty(state)));
  const hasNodes = useWork(({ app }) => app.has_story_nodes);
  const isSaving = useWork(state => state.isSaving);
  const isBusy = useWork(state => state.isSaving || state.isPublishing);
  const { application } = useHost();
  const title = useFreeFocus();
  return (
    <header className="st-head">
      <MobileNavButton />
      <TextButton onClick={onLeave}>← 返回作品列表</TextButton>
      <h1 ref={title} tabIndex={-1} translate="no">
        {name}
      </h1>
      <span className={`of-status ${status === "published" ? "done" : ""}`}>{status}</span>
      <div className="ui-actions">
        <Menu onPreview={onPreview} />
        {application && hasNodes && (
          <TextButton disabled={isBusy} onClick={() => void openChapters(editor, application)}>
            编辑剧情节点
          </TextButton>
        )}
        <TextButton onClick={() => void exportWorkConfig(editor)}>导出配置</TextButton>
        <Share />
        <Button disabled={isSaving} onClick={() => void saveWork(editor)}>
          {isSaving ? "保存中…" : "保存"}
        </Button>
        <Button className={isNext ? "primary" : ""} onClick={onPublish}>
          发布
        </Button>
        <Button disabled={isBusy} onClick={onPreview}>
          草稿预览
        </Button>
      </div>
    </header>
  );
}

/** The main window opens its own editor on the work, and this window closes. */
async function openChapters(editor: WorkEditor, application: Application): Promise<void> {
  if (isDirty(editor.state) && !(await saveWork(editor))) return;
  try {
    await siteApi.post(`/my/apps/${editor.id}/open-chapters`, {});
    application.goBack();
  } catch (error) {
    tellFailure(editor, error, "无法打开剧情节点");
  }
}

function Menu({ onPreview }: { onPreview(): void }) {
  const editor = useEditor();
  const [isOpen, setOpen] = useState(false);
  const [hasGuide, setGuide] = useState(false);
  const place = useRef<HTMLDivElement>(null);
  const closeMenu = () => setOpen(false);
  useEffect(() => {
    if (!isOpen) return;
    const leave = (event: Event) => {
      if (!place.current?.contains(event.target as Node)) setOpen(false);
    };
    const leaveByKey = (event: KeyboardEvent) => {
      if (event.key !== "Escape") return;
      setOpen(false);
      place.current?.querySelector("button")?.focus();
    };
    return listen({ pointerdown: leave, focusin: leave, keydown: leaveByKey }, document);
  }, [isOpen]);

  async function nameCollection(): Promise<void> {
    closeMenu();
    const name = await askText("作品集名称（用于「我的作品」分组）：", { text: editor.state.app.collection });
    if (name === null) return;
    setAppField(editor, "collection", name.trim());
    await saveWork(editor, { isSilent: true });
  }

  return (
    <div ref={place} className="st-more">
      <TextButton aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        更多 ▾
      </TextButton>
      {isOpen && (
        <div className="st-menu">
          <FileButton
            className=""
            accept=".json"
            onFile={file => {
              closeMenu();
              void importWorkConfigFile(editor, file);
            }}
          >
            导入配置（json 文件）
          </FileButton>
          <button
            type="button"
            onClick={() => {
              closeMenu();
              setGuide(true);
            }}
          >
            创作指南
          </button>
          <button type="button" onClick={() => void nameCollection()}>
            作品集管理
          </button>
        </div>
      )}
      {hasGuide && <Guide onClose={() => setGuide(false)} onPreview={onPreview} />}
    </div>
  );
}
