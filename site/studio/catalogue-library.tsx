import { memo } from "react";
import { flushSync } from "react-dom";
import { Link } from "react-router";
import type { CatalogueWork } from "../../contract/studio";
import { calendarDay } from "../../kit/dates";
import { Button, Choices, TextButton, TextLink } from "../controls/pieces";
import { usePart } from "../controls/store";
import { useFinding } from "../controls/use-finding";
import { WorldCover } from "../worlds/world-cover";
import { worldStyleVars } from "../worlds/world-palette";
import {
  type Catalogue,
  type CatalogueView,
  changeView,
  lookUp,
  PAGE_SIZE,
  refreshWorks,
  scopes,
} from "./catalogue-works";
import { FirstEncounter } from "./first-encounter";
import { useHomeWords } from "./home-words";
import { workStatusBadges } from "./studio-choices";

interface LibraryParts {
  catalogue: Catalogue;
  userId: string;
  onDelete(work: CatalogueWork): void;
  /** Goes on in a work that was made here. */
  onMade(id: string): Promise<void>;
  /** One work is deleted at a time. */
  isDeleting: boolean;
}

/** What the author can go on with. */
export function CatalogueLibrary({ catalogue, userId, onDelete, onMade, isDeleting }: LibraryParts) {
  const state = usePart(catalogue, state => state);
  const { isLoaded, view } = state;
  const { found, collections, collection, isNarrowed } = lookUp(state);
  const finding = useFinding(view.search, search => changeView(catalogue, { search }));
  return (
    <section
      className="st-library"
      aria-label="可编辑作品"
      data-narrowed={isNarrowed || view.scope !== "all" || undefined}
    >
      <FirstEncounter onMade={onMade} />
      <div className="ui-section">
        <h2>可编辑作品</h2>
        <input
          type="search"
          aria-label="搜索可编辑作品"
          placeholder="搜索作品名、作者或题材"
          translate="no"
          {...finding}
        />
      </div>
      <div className="st-scopes">
        <div className="la-tabs" role="group" aria-label="作品范围">
          <Choices
            of={Object.entries(scopes).map(([scope, { label }]) => [scope as CatalogueView["scope"], label])}
            chosen={view.scope}
            onChoose={scope => changeView(catalogue, { scope })}
          />
        </div>
        {collections.length > 0 && (
          <select
            aria-label="筛选作品集"
            value={collection}
            onChange={event => changeView(catalogue, { collection: event.target.value })}
          >
            <option value="">全部作品集</option>
            {collections.map(name => (
              <option key={name} translate="no">
                {name}
              </option>
            ))}
          </select>
        )}
        <span role="status">{isLoaded && `共 ${found.length} 部`}</span>
      </div>
      {found.length > 0 ? (
        <div className="st-works">
          {found.slice(0, view.limit).map(work => (
            <WorkCard key={work.id} work={work} userId={userId} onDelete={onDelete} isDeleting={isDeleting} />
          ))}
        </div>
      ) : (
        <Nothing catalogue={catalogue} isNarrowed={isNarrowed} />
      )}
      {found.length > view.limit && (
        <Button
          className="st-further"
          onClick={({ currentTarget }) => {
            const last = currentTarget.previousElementSibling?.lastElementChild;
            flushSync(() => changeView(catalogue, { limit: view.limit + PAGE_SIZE }));
            // The button goes with the last works.
            last?.nextElementSibling?.querySelector("a")?.focus({ preventScroll: true });
          }}
        >
          显示更多作品
        </Button>
      )}
    </section>
  );
}

function Nothing({ catalogue, isNarrowed }: { catalogue: Catalogue; isNarrowed: boolean }) {
  const { isLoaded, failure } = catalogue.state;
  if (isLoaded) return <p className="st-none">{isNarrowed ? "没有找到匹配的作品。" : "这里还没有作品。"}</p>;
  if (!failure) return <p className="st-none loading">加载中…</p>;
  return (
    <p className="st-none">
      <Button onClick={() => void refreshWorks(catalogue)}>重新载入</Button>
    </p>
  );
}

interface CardParts extends Pick<LibraryParts, "userId" | "onDelete" | "isDeleting"> {
  work: CatalogueWork;
}

/** A draft lies there in loose leaves; a published work is bound. */
const WorkCard = memo(function WorkCard({ work, userId, onDelete, isDeleting }: CardParts) {
  const { id, name, shelf_title, summary, char_card, mode, status, creator_id, created_at, play_count } = work;
  const here = useHomeWords();
  const address = `/studio/${id}`;
  const isBound = status !== "draft";
  return (
    <article className="app-card l-studio-work" data-status={status} style={worldStyleVars(work)}>
      <Link className={`cover ${isBound ? "wr-bound" : ""}`} to={address} aria-label={`编辑${name}`}>
        <WorldCover app={work} />
        {isBound && <i />}
      </Link>
      <h3 translate="no">
        <Link to={address}>{name}</Link>
      </h3>
      {shelf_title && shelf_title !== name && (
        <p>
          当前书架名：《<span translate="no">{shelf_title}</span>》
        </p>
      )}
      {summary ? (
        <p className="st-summary" translate="no">
          {summary}
        </p>
      ) : (
        <p className="st-summary">尚未填写简介</p>
      )}
      <p className="st-meta">
        <span className={`of-status ${status === "published" ? "done" : ""}`}>
          {workStatusBadges.get(status) ?? status}
        </span>
        {creator_id !== userId && <span>授权作品</span>}
        <span>{here(char_card ? "角色卡 · vozi" : `${mode === "advanced" ? "高级作品" : "简易作品"} · 汐屿轮回`)}</span>
        {created_at > 0 && <time>{calendarDay(created_at * 1000)}</time>}
      </p>
      <footer>
        <span>{play_count} 次体验</span>
        <TextLink to={address} aria-label={`编辑作品：${name}`}>
          编辑
        </TextLink>
        {!work.shelf_backed && (
          <TextButton disabled={isDeleting} onClick={() => onDelete(work)}>
            删除
          </TextButton>
        )}
      </footer>
    </article>
  );
});
