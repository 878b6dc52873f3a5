import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useNavigate } from "react-router";
import type { TagGroup } from "../../contract/studio";
import { onSaveKey } from "../../kit/save-key";
import { ask } from "../controls/ask";
import { useByokSelection } from "../controls/byok";
import { Button, TextButton } from "../controls/pieces";
import { change, usePart } from "../controls/store";
import { siteApi } from "../requests/site-api";
import { AssistWords, TakeBack } from "./assist-card";
import { BasicTab } from "./basic-tab";
import { DebugPreview } from "./debug-preview";
import { EditorContext, useEditor, useWork } from "./editor-context";
import { EditorHead } from "./editor-head";
import { FieldTalk } from "./field-talk";
import { KnowledgeTab, WorkflowTab } from "./flow-tabs";
import { changeFormTalk } from "./form-assist";
import { holdDraft, type KeptDraft } from "./kept-drafts";
import { OtherTab } from "./other-tab";
import { PublishDestinationNote, PublishDialog, SentBack } from "./publishing";
import { WorldTab } from "./world-tab";
import "../../kit/writing-fields.css";
import "./studio.css";
import { idOfRoute } from "../../contract/guest";
import { useHost } from "../requests/host";
import { listen } from "../requests/listen";
import { followOthers } from "../requests/news";
import { pathOf } from "../requests/return-path";
import { useReturn } from "../requests/session";
import {
  beginStep,
  changeAssist,
  changeVoice,
  declineDraft,
  type EditorState,
  isDirty,
  lacksPrompt,
  meetOthers,
  rememberDraft,
  restoreLocalDraft,
  SAVED,
  saveWork,
  type Tab,
  type WorkEditor,
} from "./work-editor";

const tabs: [tab: Tab, name: string][] = [
  ["basic", "基础设置"],
  ["world", "世界书设置"],
  ["other", "其他设置"],
  ["workflow", "工作流"],
  ["kb", "知识库"],
];

const GONE = "作品已被删除，没有保存的内容离开后无法找回，需要时请先「导出配置」。";

/** The editor: the work in one column, who helps and what the world answers beside it. */
export function WorkEditorView({ editor }: { editor: WorkEditor }) {
  const tab = usePart(editor, state => state.tab);
  // Until it is opened again, nothing moves under the hand.
  const [isBlank] = useState(() => lacksPrompt(editor.state));
  const above = useRef<HTMLDivElement>(null);
  const [isPublishOpen, setPublishOpen] = useState(false);
  const field = usePart(editor, ({ assist }) => assist.field);
  const navigate = useNavigate();
  useLayoutEffect(() => {
    // What is on offer stands at the top.
    if (!editor.state.offer) showTops(editor, scrollY);
    return () => noteTops(editor);
  }, [editor]);
  useDraftKeeping(editor);
  useNewestWork(editor);
  // That one must sign in has been heeded, wherever it stands.
  useReturn(() => {
    beginStep(editor);
    changeAssist(editor, { error: "" });
    changeFormTalk(editor, { error: "" });
    changeVoice(editor, { failure: "" });
  });
  useEffect(() => onSaveKey(window, () => void saveWork(editor)), [editor]);
  const host = useHost();
  const { eff: ownModel } = useByokSelection();
  useEffect(() => {
    editor.ownModel = ownModel;
  }, [editor, ownModel]);
  useLinks(editor, path => void leaveEditor(path));
  useEffect(() => {
    siteApi.list<TagGroup>("/explore/tag-groups").then(
      tagGroups => change(editor, { tagGroups }),
      () => {},
    );
    const loadModels = () =>
      void siteApi.get<Pick<EditorState, "models">>("/system/models").then(
        ({ models }) => change(editor, { models }),
        () => {},
      );
    loadModels();
    return followOthers(host, loadModels, ({ id }) => id === "connections");
  }, [host, editor]);

  async function leaveEditor(path = "/studio"): Promise<void> {
    void rememberDraft(editor);
    const loss = editor.state.isGone ? GONE : "当前修改尚未保存，已尝试保留本机草稿。";
    const question = `${loss}确定离开编辑器？`;
    if (!isDirty(editor.state) || (await ask(question, "离开"))) void navigate(path);
  }

  /** One that is opened for the first time begins under the head, however far the last one had been read. */
  function openTab(next: Tab): void {
    const start = Math.min(scrollY, scrollY + (above.current?.getBoundingClientRect().bottom ?? 0));
    noteTops(editor);
    flushSync(() => change(editor, { tab: next }));
    showTops(editor, start);
  }

  /** The preview plays what is saved. Whoever has left the editor meanwhile isn't called away from where they are. */
  async function openDraftPreview(): Promise<void> {
    const isSaved = !isDirty(editor.state) || (await saveWork(editor));
    if (isSaved && above.current) void navigate(`/play/${editor.id}?preview=draft`);
  }

  function openPublishing(): void {
    // The dialog shows what is refused from now on.
    beginStep(editor);
    setPublishOpen(true);
  }

  const parts = { onPublish: openPublishing, onPreview: () => void openDraftPreview() };
  return (
    <EditorContext value={editor}>
      <main id="l-main" className="l-studio-editor" data-blank={isBlank || undefined} lang="zh-Hans" dir="ltr">
        <div ref={above}>
          <PublishDestinationNote />
          <SentBack />
        </div>
        <EditorHead {...parts} onLeave={() => void leaveEditor()} />
        <div className="st-bar">
          <Tabs tab={tab} onTab={openTab} />
          <WorkState />
        </div>
        <Messages />
        {tab === "basic" && <BasicTab />}
        {tab === "world" && <WorldTab />}
        {tab === "other" && <OtherTab />}
        {tab === "workflow" && <WorkflowTab />}
        {tab === "kb" && <KnowledgeTab />}
        <DebugPreview />
        <Foot {...parts} />
        {field && <FieldTalk key={field} field={field} />}
        {isPublishOpen && <PublishDialog onClose={() => setPublishOpen(false)} />}
      </main>
    </EditorContext>
  );
}

const sheets = () => document.querySelectorAll("textarea.st-sheet[id]");

function noteTops({ tops, state }: WorkEditor): void {
  tops.set(state.tab, scrollY);
  for (const { id, scrollTop } of sheets()) tops.set(id, scrollTop);
}

/** The tab, and each long text in it, is where its author has left it. */
function showTops({ tops, state }: WorkEditor, start: number): void {
  for (const sheet of sheets()) sheet.scrollTo(0, tops.get(sheet.id) ?? 0);
  scrollTo({ top: tops.get(state.tab) ?? start, behavior: "instant" });
}

/** A site has links around the editor. One that would take unsaved work away asks first. */
function useLinks(editor: WorkEditor, leave: (path: string) => void): void {
  const { application } = useHost();
  const ask = useEffectEvent(leave);
  useEffect(() => {
    if (application) return;
    const listen = (event: MouseEvent) => {
      const link = (event.target as Element).closest<HTMLAnchorElement>("a[href]");
      const isPlain = event.button === 0 && !(event.metaKey || event.ctrlKey || event.shiftKey || event.altKey);
      if (!link || !isPlain || event.defaultPrevented || !isDirty(editor.state)) return;
      const { origin, pathname, search } = link;
      // The browser itself asks before it goes to another site.
      if (link.hasAttribute("download") || link.target === "_blank" || origin !== location.origin) return;
      if (pathname === location.pathname && search === location.search) return;
      event.preventDefault();
      event.stopPropagation();
      ask(pathOf(link));
    };
    addEventListener("click", listen, true);
    return () => removeEventListener("click", listen, true);
  }, [application, editor]);
}

const AUTOSAVE_MS = 180_000;

function useNewestWork(editor: WorkEditor): void {
  const host = useHost();
  useEffect(() => {
    const look = () => void meetOthers(editor);
    // The draft, and what of it stands on the shelf.
    return followOthers(host, look, ({ id }) => id === idOfRoute(editor.id));
  }, [host, editor]);
}

/** What isn't saved is remembered when the page goes, too, and now and then saved. */
function useDraftKeeping(editor: WorkEditor): void {
  useEffect(() => {
    const leaveDraft = holdDraft(editor.draftKey);
    // The host asks before it closes a window whose page objects.
    const leave = listen({
      beforeunload(event) {
        // Some fields hand over their words when they are left. Behind another window they aren't told.
        const field = document.activeElement as HTMLElement | null;
        field?.blur();
        if (!document.hasFocus()) field?.dispatchEvent(new FocusEvent("focusout", { bubbles: true }));
        void rememberDraft(editor);
        if (isDirty(editor.state)) event.preventDefault();
      },
    });
    const autosave = setInterval(() => {
      const { isAutosaving, isPublishing, app } = editor.state;
      if (isAutosaving && !isPublishing && app.name && isDirty(editor.state)) void saveWork(editor, { isSilent: true });
    }, AUTOSAVE_MS);
    return () => {
      clearInterval(autosave);
      leave();
      void rememberDraft(editor).then(leaveDraft);
    };
  }, [editor]);
}

function Tabs({ tab, onTab }: { tab: Tab; onTab(tab: Tab): void }) {
  const mode = useWork(({ app }) => app.mode);
  return (
    <nav className="la-tabs">
      {tabs.slice(0, mode === "advanced" ? 5 : 3).map(([name, label]) => (
        <button key={name} type="button" aria-current={name === tab || undefined} onClick={() => onTab(name)}>
          {label}
        </button>
      ))}
    </nav>
  );
}

function WorkState() {
  const { application } = useHost();
  const deed = useWork(({ replaced }) => replaced.at(-1)?.deed);
  const text = useWork(state => {
    if (state.isPublishing) return application ? "正在发布到本机…" : "正在提交审核…";
    if (state.isSaving) return "正在保存…";
    if (state.isGone) return GONE;
    return isDirty(state) ? "有未保存修改；预览前会先保存，离开时可保留本机草稿。" : "当前内容已保存。";
  });
  return (
    <p className="st-state" role="status">
      {text}
      {deed}
      <TakeBack />
    </p>
  );
}

function Messages() {
  const notice = useWork(state => state.notice);
  const error = useWork(state => state.error);
  // It keeps its place, or the field would move under the first letter.
  const isPast = useWork(state => state.notice === SAVED && isDirty(state));
  return (
    <div className="st-messages" data-past={isPast || undefined}>
      <Offer />
      <AssistWords notice={notice} error={error} />
    </div>
  );
}

function Offer() {
  const editor = useEditor();
  const { application } = useHost();
  const offer = useWork(state => state.offer);
  const restore = async (offer: KeptDraft) => {
    const question = `恢复会替换当前编辑框中的内容，但不会自动保存${application ? "" : "到服务器"}。继续？`;
    if (await ask(question, "恢复")) await restoreLocalDraft(editor, offer);
  };
  const decline = async (offer: KeptDraft) => {
    if (await ask("舍弃这份本机草稿？其中没有保存的文字无法找回。", "舍弃草稿")) await declineDraft(editor, offer);
  };
  return (
    <div role="status">
      {offer && (
        <p className="st-found">
          发现本机未保存草稿。
          <time className="l-muted">
            {new Date(offer.keptAt).toLocaleString("zh-CN", { dateStyle: "medium", timeStyle: "short" })}
          </time>
          <Button className="small" onClick={() => void restore(offer)}>
            恢复本机草稿
          </Button>
          <TextButton onClick={() => void decline(offer)}>舍弃</TextButton>
        </p>
      )}
    </div>
  );
}

function Foot({ onPreview, onPublish }: { onPreview(): void; onPublish(): void }) {
  const { application } = useHost();
  const isBusy = useWork(({ isSaving, isPublishing }) => isSaving || isPublishing);
  return (
    <div className="st-foot">
      <Button disabled={isBusy} onClick={onPreview}>
        草稿预览
      </Button>
      <Button onClick={onPublish}>{application ? "发布到本机" : "发布"}</Button>
    </div>
  );
}
