import { useState } from "react";
import type { CreativeWork, WorkSources } from "../../contract/works";
import { Arriving } from "../controls/arriving";
import { CosmicIcon } from "../controls/cosmic-icon";
import { Button, TextButton, TextLink, Tick } from "../controls/pieces";
import { Time } from "../controls/time";
import { useFinding } from "../controls/use-finding";
import type { Loaded } from "../controls/use-loaded";
import { createPlace, type Place, usePlace } from "../controls/use-place";
import { workshopText } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { useSession } from "../requests/session";
import { written } from "../works/creative-work";
import { DeskIcon } from "../works/desk-icon";
import { MediaToken } from "../works/media-token";
import { NovelImportDialog } from "../works/novel-import-dialog";
import { WorkKindIcon } from "../works/work-kind-icon";
import { WorkPicture } from "../works/work-picture";
import { WorkStatusBadge } from "../works/work-pieces";

/** How the page was left for a novel. */
export interface HomePlace extends Place {
  search: string;
  isUnfolded: boolean;
}

export const createHomePlace = (): HomePlace => ({ ...createPlace(), search: "", isUnfolded: false });

interface Props {
  place: HomePlace;
  works: Loaded<CreativeWork[]>;
  sources: Loaded<WorkSources>;
  /** Opens private covers. */
  token?: string;
  busy: boolean;
  onCreate(): void;
  onOpen(work: CreativeWork): void;
  /** From something that was played. */
  onImport(): void;
  onRefresh(): void;
  onLicense(appId: string, isOpen: boolean): void;
}

/** Where a novel is begun or taken up again. */
export function WorkshopHome({ place, works, token = "", busy, onCreate, onOpen, onImport, ...more }: Props) {
  const { user } = useSession();
  const [search, setSearch] = useState(place.search);
  place.search = search;
  usePlace(place);
  const finding = useFinding(search, setSearch);
  const searched = search.trim().toLowerCase();
  const isFound = ({ title, summary }: CreativeWork) => `${title} ${summary}`.toLowerCase().includes(searched);
  return (
    <div className="lip-page lip-home">
      <header>
        <small>{workshopText("小说创意工坊")}</small>
        <h1>{workshopText("让故事落在每一章。")}</h1>
        <p>{workshopText("从空白开始，或导入已有文字，整理章纲、打磨正文，再提交审核。")}</p>
        <nav className="ui-actions">
          <TextLink to="/stories">{workshopText("阅读小说")}</TextLink>
          <TextLink to="/studio">{workshopText("返回创作")}</TextLink>
          {user?.is_admin && <TextLink to="/workshop/reviews">{workshopText("审核中心")}</TextLink>}
        </nav>
      </header>
      <section className="ui-paper lip-begin">
        <WorkKindIcon name="novel" />
        <h2>{workshopText("写下新的故事")}</h2>
        <p>{workshopText("小说以章节式写作展开，草稿随时保存，AI建议由你决定是否采纳。")}</p>
        <div className="ui-actions">
          <Button className="primary" disabled={busy} onClick={onCreate}>
            {workshopText("新建小说")}
          </Button>
          <NovelImportDialog />
          <Button disabled={busy} onClick={onImport}>
            {workshopText("从探索存档导入")}
          </Button>
        </div>
      </section>
      <div className="ui-section lip-find">
        <h2>{workshopText("我的小说")}</h2>
        <label>
          <DeskIcon name="search" />
          <input
            type="search"
            aria-label={workshopText("搜索项目")}
            placeholder={workshopText("搜索项目名称")}
            translate="no"
            {...finding}
          />
        </label>
      </div>
      <Arriving of={works}>
        {items => {
          const found = items.filter(isFound);
          if (found.length === 0) return <NothingFound isSearched={search !== ""} />;
          return (
            <div className="lip-books">
              <MediaToken value={token}>
                {found.map(work => (
                  <Book key={work.id} work={work} onOpen={() => onOpen(work)} />
                ))}
              </MediaToken>
            </div>
          );
        }}
      </Arriving>
      <details
        className="lip-fold"
        open={place.isUnfolded}
        onToggle={({ currentTarget }) => {
          place.isUnfolded = currentTarget.open;
        }}
      >
        <summary>{workshopText("来源授权与导入")}</summary>
        <Sources works={works} busy={busy} onCreate={onCreate} onOpen={onOpen} onImport={onImport} {...more} />
      </details>
    </div>
  );
}

const NothingFound = ({ isSearched }: { isSearched: boolean }) => (
  <div className="wr-empty" role="status">
    <WorkKindIcon name="novel" />
    <h2>{workshopText(isSearched ? "没有找到匹配的项目" : "你的第一部小说，从这里开始")}</h2>
    <p>
      {workshopText(
        isSearched ? "试试其他名称，或查看全部项目。" : "新建章节、导入小说文件，或把满意的探索存档整理成故事。",
      )}
    </p>
  </div>
);

/** Loose leaves until the work is public, then a bound book. */
function Book({ work, onOpen }: { work: CreativeWork; onOpen(): void }) {
  const { lang } = useLanguage();
  const { id, title, cover, status } = work;
  return (
    <button
      type="button"
      id={`novel-${id}`}
      className={`lip-book ${status === "published" ? "bound" : "loose"}`}
      onClick={onOpen}
    >
      <span className={cover ? "lip-cover" : "lip-cover bare"}>
        <WorkPicture address={cover} loading="lazy">
          <WorkKindIcon name="novel" />
        </WorkPicture>
        <i />
        <em>{workshopText("小说")}</em>
      </span>
      <b className={/\p{Script=Han}/u.test(title) ? undefined : "flat"} {...written}>
        {title}
      </b>
      <WorkStatusBadge work={work} />
      <Time at={work.updated_at || work.created_at}>{time => time.toLocaleDateString(lang)}</Time>
    </button>
  );
}

type SourceParts = Omit<Props, "token" | "place">;

/** All works by name, and who may adapt the worlds of this author. */
function Sources({ works, sources, busy, onCreate, onOpen, onImport, onRefresh, onLicense }: SourceParts) {
  const { t } = useLanguage();
  return (
    <div>
      <aside className="lip-mine">
        <header>
          <h3>{t("ip.label.my_works")}</h3>
          <TextButton aria-label={t("ip.action.refresh")} disabled={busy} onClick={onRefresh}>
            ↻
          </TextButton>
          <Button className="small" disabled={busy} onClick={onCreate}>
            {t("ip.action.create")}
          </Button>
          <Button className="small" disabled={busy} onClick={onImport}>
            {t("ip.action.import")}
          </Button>
        </header>
        <ul>
          {works.value?.map(work => (
            <li key={work.id}>
              <button type="button" onClick={() => onOpen(work)}>
                <b {...written}>{work.title}</b>
                <WorkStatusBadge work={work} />
              </button>
            </li>
          ))}
        </ul>
        {works.value?.length === 0 && <p className="l-muted">{t("ip.label.empty")}</p>}
      </aside>
      <details className="lip-licence" open>
        <summary>{t("ip.label.license_apps")}</summary>
        <Arriving of={sources}>
          {({ apps }) =>
            apps.length > 0 ? (
              apps.map(app => (
                <Tick
                  key={app.app_id}
                  isOn={app.allow_derivatives}
                  isResting={busy}
                  onChange={isOpen => onLicense(app.app_id, isOpen)}
                >
                  <span {...written}>{app.name}</span>
                </Tick>
              ))
            ) : (
              <p className="l-muted">{t("ip.label.empty")}</p>
            )
          }
        </Arriving>
      </details>
      <div className="lip-none">
        <CosmicIcon name="create" />
        <h3>{t("ip.kind.novel")}</h3>
        <p>{t("ip.label.source_required")}</p>
        <Button className="small" disabled={busy} onClick={onCreate}>
          {t("ip.action.create")}
        </Button>
      </div>
    </div>
  );
}
