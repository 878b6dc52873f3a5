import { useEffect, useRef } from "react";
import { useNavigate } from "react-router";
import type { CatalogueWork } from "../../contract/studio";
import { readText } from "../../contract/text-encoding";
import { ask } from "../controls/ask";
import { FileButton } from "../controls/file-button";
import { Failure } from "../controls/outcome";
import { PageTitleRow } from "../controls/page-title";
import { Button, TextButton, TextLink } from "../controls/pieces";
import { change, usePart } from "../controls/store";
import { useAction, useTold } from "../controls/use-action";
import { usePlace } from "../controls/use-place";
import { useHost } from "../requests/host";
import { followOthers } from "../requests/news";
import { useSession } from "../requests/session";
import { describeRequestError, siteApi } from "../requests/site-api";
import { NovelWorkshopEntry } from "../works/work-pieces";
import { WorldIcon } from "../worlds/world-icon";
import { CatalogueLibrary } from "./catalogue-library";
import { type Catalogue, createStudioWork, refreshWorks, takeConfig } from "./catalogue-works";
import { Sheet } from "./fields";
import { useHomeWords } from "./home-words";
import { dropAllDrafts, readLeftDrafts } from "./kept-drafts";
import { dropWishes } from "./wishes";
import "../../kit/writing-fields.css";
import "./catalogue.css";

/** The application opens this window over its own, and closes it where the way leads out. */
const WayBack = () => <TextLink to="/">返回软件</TextLink>;

/** Where works begin, and where the author finds them again, at "/studio". */
export function StudioCatalogPage({ catalogue }: { catalogue: Catalogue }) {
  const { user } = useSession();
  const navigate = useNavigate();
  const { application } = useHost();
  const here = useHomeWords();
  const page = useRef<HTMLElement>(null);
  const failure = usePart(catalogue, state => state.failure);
  useFreshWorks(catalogue, user?.id);
  usePlace(catalogue.place);

  /** The author goes on in a new work. Whoever has been elsewhere meanwhile finds it in the list. */
  const goOn = async (id: string) => {
    if (page.current) await navigate(`/studio/${id}`);
    else await refreshWorks(catalogue);
  };

  const told = useTold("outcome in the studio");
  const isMaking = usePart(catalogue, state => state.isMaking);
  const beginning = useAction(async (make: () => Promise<string>, failed = "") => {
    change(catalogue, { isMaking: true });
    const id = await make()
      .catch(error => {
        throw new Error(failed + describeRequestError(error), { cause: error });
      })
      .finally(() => change(catalogue, { isMaking: false }));
    await goOn(id);
  }, told);

  const deleteStudioWork = useAction(async ({ id, name, public_status, char_card }: CatalogueWork) => {
    const loss = here(`该作品已发布，删除后将从${char_card ? "vozi" : "汐屿轮回"}下架。`);
    const isUnsaved = !!user && (await readLeftDrafts(user.id, id)).length > 0;
    const draft = isUnsaved ? "没有保存的本机草稿会一起删除。" : "";
    const question = `确定删除《${name}》？此操作不可恢复。${draft}`;
    if (!(await ask(public_status === "published" ? loss + question : question, "删除"))) return;
    const deletion = siteApi.del(`/my/apps/${id}`, {});
    await deletion.catch(() => {});
    await refreshWorks(catalogue);
    // One that was deleted elsewhere before is refused, too.
    if (catalogue.state.works.some(work => work.id === id)) await deletion;
    if (user) {
      void dropAllDrafts(user.id, id);
      void dropWishes(id);
    }
  }, told);

  if (!user)
    return (
      <p className="empty">
        <Failure text="请先登录" />
      </p>
    );
  return (
    <main ref={page} id="l-main" className="l-studio-catalog" lang="zh-Hans" dir="ltr">
      <PageTitleRow sub={application && <WayBack />}>我的创作</PageTitleRow>
      <div className="st-begin">
        {beginnings.map(({ title, note, choices }) => (
          <section key={title}>
            <h2>{here(title)}</h2>
            <p className="l-muted">{here(note)}</p>
            <div className="st-choices">
              {choices.map(({ name, mode, isCard, icon, copy }) => (
                <button
                  key={name}
                  type="button"
                  className="st-choice"
                  disabled={isMaking}
                  onClick={() => void beginning.run(() => createStudioWork(mode, isCard))}
                >
                  <h3>{name}</h3>
                  <WorldIcon name={icon} size={22} />
                  <span>{copy}</span>
                  <small>
                    发布到 <b>{here(isCard ? "vozi" : "汐屿轮回")}</b>
                  </small>
                </button>
              ))}
            </div>
            {!application && title === beginnings[0].title && <NovelWorkshopEntry />}
          </section>
        ))}
      </div>
      {(told.failure || failure) && (
        <div className="st-failure">
          <p className="ui-error" role="alert">
            {told.failure || failure}
          </p>
          {told.failure && (
            <button type="button" aria-label="关闭提示" onClick={told.clear}>
              ✕
            </button>
          )}
        </div>
      )}
      <ConfigImport
        catalogue={catalogue}
        isBusy={isMaking}
        onImport={read => void beginning.run(async () => takeConfig(catalogue, await read()), "导入失败：")}
      />
      <CatalogueLibrary
        catalogue={catalogue}
        userId={user.id}
        onMade={goOn}
        onDelete={work => void deleteStudioWork.run(work)}
        isDeleting={deleteStudioWork.isBusy}
      />
    </main>
  );
}

const beginnings = [
  {
    title: "互动作品创作",
    note: "简易创作和高级创作的作品发布到本机汐屿轮回书架。",
    choices: [
      {
        name: "简易创作",
        mode: "chat",
        isCard: false,
        icon: "compass",
        copy: "从一个灵感开始，创作可互动的故事。",
      },
      {
        name: "高级创作",
        mode: "advanced",
        isCard: false,
        icon: "portal",
        copy: "编排世界、规则与交互，构筑完整作品。",
      },
    ],
  },
  {
    title: "独立角色卡 · vozi",
    note: "角色卡发布到vozi，可从角色卡书架开启会话。",
    choices: [
      {
        name: "制作角色卡",
        mode: "chat",
        isCard: true,
        icon: "chat",
        copy: "设定人设、开场与音色，让角色与你相遇。",
      },
    ],
  },
] as const;

/** Other windows change works too. */
function useFreshWorks(catalogue: Catalogue, userId: string | undefined): void {
  const host = useHost();
  useEffect(() => {
    if (!userId) return;
    const refresh = () => void refreshWorks(catalogue);
    refresh();
    return followOthers(host, refresh, ({ kind }) => kind === "drafts" || kind === "books");
  }, [host, catalogue, userId]);
}

interface ImportParts {
  catalogue: Catalogue;
  isBusy: boolean;
  onImport(read: () => Promise<string> | string): void;
}

/** Takes over what was exported from another work. */
function ConfigImport({ catalogue, isBusy, onImport }: ImportParts) {
  const here = useHomeWords();
  const { isOpen, text } = usePart(catalogue, state => state.pasted);
  return (
    <>
      <div className="st-import">
        <TextButton aria-expanded={isOpen} onClick={() => change(catalogue, { pasted: { isOpen: !isOpen, text } })}>
          导入配置
        </TextButton>
        {isBusy && (
          <span className="l-muted" role="status">
            正在创建…
          </span>
        )}
      </div>
      {isOpen && (
        <div className="st-paste">
          <label className="ui-field">
            粘贴作品配置 JSON
            <Sheet
              kind="code"
              rows={5}
              value={text}
              onChange={text => change(catalogue, { pasted: { isOpen, text } })}
            />
          </label>
          <p className="l-muted">{here("导入的角色卡归入vozi，普通作品归入汐屿轮回。")}</p>
          <div className="ui-actions">
            <Button disabled={isBusy || !text.trim()} onClick={() => onImport(() => text)}>
              导入
            </Button>
            <FileButton
              accept=".json,.ltworld"
              className="wr-btn text"
              disabled={isBusy}
              onFile={file => onImport(() => readText(file))}
            >
              导入配置（json 文件）
            </FileButton>
          </div>
        </div>
      )}
    </>
  );
}
