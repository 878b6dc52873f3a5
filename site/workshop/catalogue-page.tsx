import { useRef, useState } from "react";
import { Link, useLocation, useNavigationType } from "react-router";
import { CATALOGUE_PAGE, type CatalogueItem, type WorkKind } from "../../contract/works";
import { PageTurner } from "../controls/page-turner";
import { Button, ButtonLink, Form, TextButton, TextLink } from "../controls/pieces";
import { useKept } from "../controls/reader";
import { useLoaded } from "../controls/use-loaded";
import { createPlace, usePlace } from "../controls/use-place";
import { workshopText } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { siteApi } from "../requests/site-api";
import { useSiteSwitch } from "../requests/site-switch";
import { kindRoutes, workKindLabel, written } from "../works/creative-work";
import { NovelImportDialog } from "../works/novel-import-dialog";
import { WorkPicture } from "../works/work-picture";
import { IpMobileToolbar, WorkKindTabs } from "../works/work-pieces";
import { WorldScene } from "../worlds/world-scene";
import "./works.css";

interface Catalogue {
  items: CatalogueItem[];
  total: number;
  page: number;
}

/** The shelves of one kind of works. */
export function IpCatalogPage({ kind = "novel" }: { kind?: WorkKind }) {
  // Another kind begins anew.
  return <Shelves key={kind} kind={kind} />;
}

const WORKSHOP = "/workshop?kind=novel";

function Shelves({ kind }: { kind: WorkKind }) {
  const { lang, t } = useLanguage();
  const shelf = useShelf(kind);
  const title = useRef<HTMLHeadingElement>(null);
  const [input, setInput] = useState(shelf.input);
  const [{ query, page }, setWanted] = useState({ query: shelf.query, page: shelf.page });
  const works = useLoaded(
    async (): Promise<Catalogue> => {
      const answer = await siteApi.get<Partial<Catalogue>>("/ip/catalog", { kind, page, q: query });
      return { items: answer.items ?? [], total: answer.total ?? 0, page };
    },
    query,
    { part: page },
  );
  const { value, isLoading, failure } = works;
  Object.assign(shelf, { input, query, page });
  usePlace(shelf, !!value);

  function search(words: string): void {
    if (words === query && page === 1) void works.reload();
    else setWanted({ query: words, page: 1 });
  }
  const goOnAtTitle = () => title.current?.focus({ preventScroll: true });
  function clear(): void {
    setInput("");
    search("");
    goOnAtTitle();
  }
  function turnTo(page: number): void {
    setWanted({ query, page });
    scrollTo({ top: 0 });
    goOnAtTitle();
  }

  return (
    <main id="l-main" className="content lip-site lip-page">
      <IpMobileToolbar />
      <header className="ui-head">
        <div>
          <h1 ref={title} tabIndex={-1}>
            {t(`ip.library.${kind}`)}
          </h1>
          <p>{workshopText("发现已审核发布的作品。", lang)}</p>
        </div>
        {kind === "novel" && (
          <div className="ui-actions">
            <NovelImportDialog className="text" />
            <ButtonLink to={WORKSHOP}>{workshopText("创作小说", lang)}</ButtonLink>
          </div>
        )}
      </header>
      <div className="lip-bar">
        <WorkKindTabs kind={kind} />
        <Form className="lip-search" role="search" onSend={() => search(input)}>
          <input
            value={input}
            aria-label={t("catalog.search")}
            placeholder={t("ip.field.title")}
            translate="no"
            onChange={({ target }) => setInput(target.value)}
          />
          {/* The Enter key does nothing where it is closed, and other words may have been typed meanwhile. */}
          <Button type="submit" disabled={isLoading && input === query}>
            {t("catalog.search")}
          </Button>
          {input && (
            <TextButton disabled={isLoading} onClick={clear}>
              {t("catalog.clear")}
            </TextButton>
          )}
        </Form>
      </div>
      <div aria-busy={isLoading}>
        {failure ? (
          <div className="wr-empty" role="alert">
            <h2>{t("catalog.error")}</h2>
            <Button onClick={() => void works.reload()}>{t("ip.action.retry")}</Button>{" "}
            <TextLink to="/">{t("explore")}</TextLink>
          </div>
        ) : !value ? (
          <p className="loading" role="status">
            {t("ip.label.loading")}
          </p>
        ) : value.items.length > 0 ? (
          <>
            <div className="lip-catalogue">
              {value.items.map(item => (
                <WorkCard key={item.id} item={item} kind={kind} />
              ))}
            </div>
            <PageTurner
              page={value.page}
              total={value.total}
              size={CATALOGUE_PAGE}
              labels={[t("pagination.previous"), t("pagination.next")]}
              {...{ isLoading, turnTo }}
            />
          </>
        ) : query.trim() ? (
          <div className="wr-empty" role="status">
            <h2>{t("catalog.no_results")}</h2>
            <p>{t("catalog.no_results_hint")}</p>
            <Button onClick={clear}>{t("catalog.clear")}</Button>
          </div>
        ) : (
          <div className="wr-empty" role="status">
            <h2>{t("catalog.empty")}</h2>
            <p>{t("catalog.empty_hint")}</p>
            <ButtonLink to="/">{t("explore")}</ButtonLink>{" "}
            {kind === "novel" && <ButtonLink to={WORKSHOP}>{workshopText("创作小说", lang)}</ButtonLink>}
          </div>
        )}
      </div>
    </main>
  );
}

function WorkCard({ item, kind }: { item: CatalogueItem; kind: WorkKind }) {
  const { id, title, summary, cover, author_name } = item;
  const isPictureless = useSiteSwitch("no-images");
  return (
    <Link className="lip-card" to={`${kindRoutes[kind]}/${encodeURIComponent(id)}`}>
      <span className="wr-art wr-bound">
        <WorkPicture address={isPictureless ? "" : cover} loading="lazy">
          <WorldScene app={{ name: title }} />
        </WorkPicture>
        <i />
      </span>
      <small>{workKindLabel(kind)}</small>
      <h2 {...written}>{title}</h2>
      <p {...written}>{summary}</p>
      <span {...written}>{author_name}</span>
    </Link>
  );
}

/** Who comes back from a work finds the shelf as it was left; any other link opens it anew. */
function useShelf(kind: WorkKind) {
  const { state } = useLocation() as { state: { isReturn?: boolean } | null };
  const isBack = useNavigationType() === "POP" || !!state?.isReturn;
  const kept = useKept(`shelf ${kind}`, createShelf);
  const [shelf] = useState(() => (isBack ? kept : Object.assign(kept, createShelf())));
  return shelf;
}

const createShelf = () => ({ ...createPlace(), input: "", query: "", page: 1 });
