import { type ReactNode, useEffect, useLayoutEffect, useState } from "react";
import { useNavigate, useSearchParams } from "react-router";
import { isRecord } from "../../contract/loose-values";
import type { Capabilities, CreativeWork, WorkSources } from "../../contract/works";
import { Failure } from "../controls/outcome";
import { ButtonLink } from "../controls/pieces";
import { useKept } from "../controls/reader";
import { RedirectTo } from "../controls/redirect-to";
import { change, usePart } from "../controls/store";
import { Translated } from "../controls/translated";
import { useUnsaved } from "../controls/unsaved";
import { useLoaded } from "../controls/use-loaded";
import { authText, workshopText } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { listen } from "../requests/listen";
import { signInPath } from "../requests/return-path";
import { useReturn, useSession } from "../requests/session";
import { describeRequestError, LostAnswer, siteApi } from "../requests/site-api";
import { usePageName } from "../requests/tab-title";
import { emptyWorkContent, isInteractiveSource, workKindLabel } from "../works/creative-work";
import { IpDialog } from "../works/ip-dialog";
import { WorkContent } from "../works/work-content";
import { IpMobileToolbar } from "../works/work-pieces";
import {
  type CreativeEditor,
  confirmLeave,
  createEditor,
  editWork,
  isLocked,
  keepForReturn,
  leaveWork,
  loadWork,
  meetOthers,
  openNew,
  runExclusive,
  SAVED,
  saveOpenWork,
  stopLoading,
} from "./creative-editor";
import { DeskRoute } from "./desk-frame";
import { useGenerationCycle } from "./generation-cycle";
import { JobResultDialog, QuoteDialog } from "./generation-dialogs";
import { ProjectPanel } from "./project-panel";
import { SaveImportDialog } from "./save-import";
import { createHomePlace, WorkshopHome } from "./workshop-home";
import "./workshop.css";

/*
 * The novel workshop: its home, and the desk with the novel that the address names.
 *
 *     creative-editor.ts      the open novel: loading, writing, saving, handing in; one operation at a time
 *     work-drafts.ts          what this browser keeps of it until it is saved
 *     generation-cycle.ts     prices, jobs and their results; generation-dialogs.tsx shows them
 *     workshop-home.tsx       the author's novels, and the ways to begin one; save-import.tsx
 *     project-panel.tsx       the novel as a whole, beside the text; work-parts-editor.tsx, set-aside-drafts.tsx
 *     desk-props.ts           the desk itself
 */

const HOME = "/workshop?kind=novel";
const addressOf = (id: string): string => `${HOME}&work=${encodeURIComponent(id)}`;

const CAPABILITIES_MS = 30 * 60 * 1000;
const AGAIN_MS = 5000;

/** Only novels are written here. */
export function WorkshopRoute() {
  const [search] = useSearchParams();
  if ((search.get("kind") ?? "novel") !== "novel") return <RedirectTo to={HOME} />;
  return (
    <Translated>
      <NovelWorkshop id={search.get("work") ?? ""} />
    </Translated>
  );
}

function NovelWorkshop({ id }: { id: string }) {
  const { user } = useSession();
  return user ? <Workshop id={id} userId={user.id} /> : <Guest id={id} />;
}

function Guest({ id }: { id: string }) {
  const { t } = useLanguage();
  usePageName(t("workshop"));
  return (
    <Frame>
      <section className="lip-page lip-guest">
        <h1>{workshopText("小说创意工坊")}</h1>
        <p>{workshopText("从空白开始，或导入已有文字，整理章纲、打磨正文，再提交审核。")}</p>
        <ButtonLink className="primary" to={signInPath(id ? addressOf(id) : HOME)}>
          {t("ip.label.login_required")}
        </ButtonLink>
      </section>
    </Frame>
  );
}

const Frame = ({ children }: { children: ReactNode }) => (
  <main id="l-main" className="content lip-site">
    <IpMobileToolbar />
    {children}
  </main>
);

/** The novels of one author, and the one that the address names. */
function Workshop({ id, userId }: { id: string; userId: string }) {
  const { lang, t } = useLanguage();
  const navigate = useNavigate();
  const works = useLoaded(loadWorks, "");
  const sources = useLoaded(loadSources, "");
  const capabilities = useLoaded(loadCapabilities, "", {
    // Without an answer nobody knows them, which doesn't mean that there are none.
    everyMs: known => (known === NO_CAPABILITIES ? AGAIN_MS : CAPABILITIES_MS),
    isReadOnce: true,
  });
  const [home] = useState(createHomePlace);
  const covers = useKept("covers of works", () => new Map<string, string>());
  const [editor] = useState(() =>
    createEditor({
      userId,
      covers,
      onStored: work =>
        works.change(items => {
          // A new one would be missing among what was found.
          if (!items.some(({ id }) => id === work.id)) home.search = "";
          return upsertWork(items, work);
        }),
      onOutdated: () => void works.reload(),
    }),
  );
  const work = usePart(editor, state => state.work);
  const busy = usePart(editor, state => state.busy);
  usePageName(work?.title || t("workshop"));
  const [isImporting, setImporting] = useState(false);

  useEffect(() => {
    // Older pictures become private. What fails today is done at the next visit.
    void siteApi.post("/ip/assets/migrate", {}).catch(console.warn);
  }, []);
  useEffect(() => {
    stopLoading(editor);
    if (!id) leaveWork(editor);
    else if (editor.state.work?.id !== id) void loadWork(editor, id);
  }, [editor, id]);
  useEffect(() => {
    const listed = works.value?.find(one => one.id === editor.state.work?.id);
    if (listed) void meetOthers(editor, listed);
  }, [editor, works.value]);
  useLayoutEffect(() => keepDraftsOf(editor), [editor]);
  // That one must sign in has been heeded.
  useReturn(() => change(editor, { error: null }));
  useUnsaved(usePart(editor, state => state.unsaved));

  async function open(making: Promise<{ work: CreativeWork }>): Promise<CreativeWork | undefined> {
    const created = await openNew(editor, making);
    if (created) void navigate(addressOf(created.id), { replace: true });
    return created;
  }

  const createNovel = () =>
    runExclusive(editor, "create", async () => {
      const title = workKindLabel("novel");
      const content = emptyWorkContent("novel");
      const novel = { kind: "novel", title, language: lang, allow_derivatives: false, content };
      // A blank sheet, with the pen on it.
      if (await open(siteApi.post("/ip/workshop", novel)))
        requestAnimationFrame(() => document.querySelector<HTMLElement>(".lpb-text")?.focus());
    });

  if (work)
    return (
      <main id="l-main" className="content lip-site">
        <OpenWork
          editor={editor}
          work={work}
          capabilities={capabilities.value ?? NO_CAPABILITIES}
          onBack={async () => {
            if (await confirmLeave(editor)) void navigate(HOME);
          }}
        />
      </main>
    );
  return (
    <Frame>
      {!isImporting && <Notices editor={editor} />}
      {busy === "load" ? (
        <p className="loading" role="status">
          {t("ip.label.loading")}
        </p>
      ) : (
        <WorkshopHome
          place={home}
          works={works}
          sources={sources}
          token={capabilities.value?.media_token}
          busy={busy !== ""}
          onCreate={createNovel}
          // The address still names the one that couldn't be loaded.
          onOpen={work => void (work.id === id ? loadWork(editor, id) : navigate(addressOf(work.id)))}
          onImport={() => {
            change(editor, { error: null });
            void sources.reload();
            setImporting(true);
          }}
          onRefresh={() =>
            runExclusive(editor, "refresh", async () => {
              const items = await loadWorks();
              works.change(() => items);
            })
          }
          onLicense={(appId, allow_derivatives) =>
            runExclusive(editor, "license", async () => {
              await siteApi.put(`/ip/apps/${encodeURIComponent(appId)}/license`, { allow_derivatives });
              const licensed = (app: WorkSources["apps"][number]) =>
                app.app_id === appId ? { ...app, allow_derivatives } : app;
              sources.change(known => ({ ...known, apps: known.apps.map(licensed) }));
              await sources.reload();
            })
          }
        />
      )}
      {isImporting && (
        <SaveImportDialog
          sources={sources}
          busy={busy !== ""}
          onImport={source =>
            runExclusive(editor, "import", async () => {
              const order = { ...source, language: lang, rights_confirmed: true };
              await open(siteApi.post("/ip/import-save", order));
              setImporting(false);
            })
          }
          onClose={() => {
            setImporting(false);
            change(editor, { error: null });
          }}
        >
          <EditorFailure editor={editor} />
        </SaveImportDialog>
      )}
    </Frame>
  );
}

const NO_CAPABILITIES = {};

/** A service may say more of what it can make than yes or no. */
async function loadCapabilities(known: Partial<Capabilities> = NO_CAPABILITIES): Promise<Partial<Capabilities>> {
  const answer = await siteApi.get<Partial<Capabilities>>("/ip/generation/capabilities").catch(() => null);
  if (!answer) return known;
  const can = (value: unknown) => value === true || (isRecord(value) && value.available === true);
  return { ...answer, text: can(answer.text), image: can(answer.image) };
}

const loadWorks = async (): Promise<CreativeWork[]> =>
  (await siteApi.list<CreativeWork>("/ip/workshop")).filter(({ kind }) => kind === "novel");

async function loadSources(): Promise<WorkSources> {
  const { apps = [], archives = [], conversations = [] } = await siteApi.get<Partial<WorkSources>>("/ip/sources");
  const isUsable = (source: unknown) => isInteractiveSource(source);
  return {
    apps: apps.filter(isUsable),
    archives: archives.filter(isUsable),
    conversations: conversations.filter(isUsable),
  };
}

/** The one changed last comes first. A comic may be opened by its address, but isn't among the novels. */
const upsertWork = (works: CreativeWork[], work: CreativeWork): CreativeWork[] =>
  [work, ...works.filter(({ id }) => id !== work.id)]
    .filter(({ kind }) => kind === "novel")
    .sort((a, b) => (b.updated_at ?? 0) - (a.updated_at ?? 0));

/** What isn't saved stays in this browser, however the page ends. */
function keepDraftsOf(editor: CreativeEditor): () => void {
  const keep = () => keepForReturn(editor);
  const ends = [
    listen({ pagehide: keep }),
    listen({ visibilitychange: () => document.hidden && keep() }, document),
    () => leaveWork(editor),
  ];
  return () => {
    for (const end of ends) end();
  };
}

interface OpenWorkParts {
  editor: CreativeEditor;
  work: CreativeWork;
  capabilities: Partial<Capabilities>;
  onBack(): void;
}

/** The desk with one novel on it, and what lies over the desk. */
function OpenWork({ editor, work, capabilities, onBack }: OpenWorkParts) {
  const { t } = useLanguage();
  const unsaved = usePart(editor, state => state.unsaved);
  const busy = usePart(editor, state => state.busy);
  const selected = usePart(editor, state => state.selected);
  const select = (selected: number) => change(editor, { selected });
  /** The work whose preview is open: another one closes it. */
  const [previewed, setPreviewed] = useState("");
  const cycle = useGenerationCycle(editor, work);
  const preview = () => setPreviewed(work.id);
  const save = () => void saveOpenWork(editor);
  const { quote, result } = cycle;
  return (
    <>
      <DeskRoute
        work={work}
        onBack={onBack}
        onChange={(changes, isStep) => editWork(editor, changes, isStep)}
        selected={selected}
        onSelect={select}
        busy={busy !== ""}
        locked={isLocked(busy)}
        dirty={unsaved}
        onSave={save}
        onPreview={preview}
        onGenerate={cycle.requestQuote}
        capabilities={capabilities}
        jobs={cycle.jobs}
        onJobPreview={cycle.showResult}
        onCancelJob={cycle.cancelJob}
        notices={!quote && !result && <Notices editor={editor} />}
        beginsWithProject={usePart(editor, state => state.setAside.length > 0)}
      >
        <ProjectPanel
          editor={editor}
          work={work}
          capabilities={capabilities}
          cycle={cycle}
          selected={selected}
          onSelect={select}
          onSave={save}
          onPreview={preview}
        />
      </DeskRoute>
      {previewed === work.id && (
        <IpDialog title={t("ip.label.readonly")} wide onClose={() => setPreviewed("")}>
          <div className="dlg-body">
            <WorkContent work={work} token={capabilities.media_token} begin={selected} />
          </div>
        </IpDialog>
      )}
      {quote && (
        <QuoteDialog
          quote={quote}
          busy={busy !== ""}
          onStart={() => cycle.startGenerationJob(quote)}
          onClose={() => {
            cycle.dropQuote();
            change(editor, { error: null });
          }}
        >
          <EditorFailure editor={editor} />
        </QuoteDialog>
      )}
      {result && (
        <JobResultDialog
          work={work}
          cycle={cycle}
          unsaved={unsaved}
          job={result}
          busy={busy !== ""}
          onClose={() => {
            cycle.showResult(null);
            change(editor, { error: null });
          }}
        >
          <EditorFailure editor={editor} />
        </JobResultDialog>
      )}
    </>
  );
}

/** What the page says. An open dialog says by itself why something failed. */
function Notices({ editor }: { editor: CreativeEditor }) {
  const { t } = useLanguage();
  const notice = usePart(editor, state => state.notice);
  const failure = useFailure(editor);
  return (
    <div className="lip-notices">
      {failure && (
        <p className="notice error" role="alert">
          {failure}
        </p>
      )}
      <div role="status">
        {notice && <p className={`notice ${notice === SAVED ? "lip-brief" : ""}`}>{t(notice)}</p>}
      </div>
    </div>
  );
}

function EditorFailure({ editor }: { editor: CreativeEditor }) {
  const failure = useFailure(editor);
  return failure && <Failure text={failure} />;
}

function useFailure(editor: CreativeEditor): string {
  const { lang } = useLanguage();
  const error = usePart(editor, state => state.error);
  if (error === null) return "";
  return error instanceof LostAnswer && lang !== "zh-Hans" ? authText("failure", lang) : describeRequestError(error);
}
