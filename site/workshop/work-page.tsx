import { useState } from "react";
import { Link, useNavigate, useParams } from "react-router";
import type { CreativeWork, PublicWork, WorkKind } from "../../contract/works";
import { Button, TextLink } from "../controls/pieces";
import { useLastVisit } from "../controls/reader";
import { Time } from "../controls/time";
import { useAction } from "../controls/use-action";
import { useLoaded } from "../controls/use-loaded";
import { createPlace, usePlace } from "../controls/use-place";
import { normalizeUiLanguage, uiLanguages } from "../languages/languages";
import { useLanguage } from "../languages/use-language";
import { signInPath } from "../requests/return-path";
import { useSession } from "../requests/session";
import { siteApi } from "../requests/site-api";
import { usePageName } from "../requests/tab-title";
import { adaptationTargets, kindRoutes, workKindLabel, written } from "../works/creative-work";
import { WorkContent } from "../works/work-content";
import { IpMobileToolbar, LineageNote } from "../works/work-pieces";
import "./works.css";

/** One work of the library, to read or watch. */
export function IpWorkPage({ kind = "novel" }: { kind?: WorkKind }) {
  const { t } = useLanguage();
  const { id = "" } = useParams();
  const {
    value: work,
    failure,
    reload,
  } = useLoaded(
    async () => (await siteApi.get<{ work: PublicWork }>(`/ip/catalog/${encodeURIComponent(id)}`)).work,
    id,
    { isReadOnce: true },
  );
  usePageName(work?.title ?? t(`ip.library.${kind}`));
  // A novel knows the chapter, too.
  usePlace(useLastVisit(createPlace), !!work && work.kind !== "novel");
  return (
    <main id="l-main" className="content lip-site">
      <IpMobileToolbar />
      <article className="lip-work">
        <TextLink className="lip-back" to={kindRoutes[work?.kind ?? kind]} state={{ isReturn: true }}>
          ‹ {t("ip.action.back")}
        </TextLink>
        {work ? (
          <>
            <Title work={work} />
            <LineageNote source={work.source} />
            <WorkContent work={work} reading />
          </>
        ) : failure ? (
          <div className="wr-empty" role="alert">
            <h2>{t("reader.error")}</h2>
            <Button onClick={() => void reload()}>{t("ip.action.retry")}</Button>{" "}
            <TextLink to={kindRoutes[kind]}>{t("ip.action.back")}</TextLink>
          </div>
        ) : (
          <p className="loading" role="status">
            {t("ip.label.loading")}
          </p>
        )}
      </article>
    </main>
  );
}

function Title({ work }: { work: PublicWork }) {
  const { lang } = useLanguage();
  const { kind, title, summary, author_name, published_at } = work;
  const language = uiLanguages.find(({ code }) => code === normalizeUiLanguage(work.language));
  const target = adaptationTargets[kind];
  return (
    <header className="lip-title">
      <small>{workKindLabel(kind)}</small>
      <h1 {...written}>{title}</h1>
      {summary && <p {...written}>{summary}</p>}
      <div>
        <span {...written}>{author_name}</span>
        <span lang={language?.code}>{language?.native}</span>
        <Time at={published_at}>{time => time.toLocaleDateString(lang, { dateStyle: "medium" })}</Time>
      </div>
      {target && <Adaptation work={work} target={target} />}
    </header>
  );
}

/** Takes the work into the workshop as one of another kind, where its author allows it. */
export function Adaptation({ work, target }: { work: PublicWork; target: WorkKind }) {
  const { t } = useLanguage();
  const { user } = useSession();
  const navigate = useNavigate();
  const [hasFailed, setFailed] = useState(false);
  const adapt = useAction(async () => {
    setFailed(false);
    try {
      const answer = await siteApi.post<{ work: CreativeWork }>("/ip/import-work", {
        source_id: work.id,
        kind: target,
      });
      void navigate(`/workshop?kind=${target}&work=${encodeURIComponent(answer.work.id)}`);
    } catch {
      setFailed(true);
    }
  });
  if (!user) return <Link to={signInPath(`${kindRoutes[work.kind]}/${work.id}`)}>{t("ip.label.login_required")}</Link>;
  const isAllowed = work.owner_id === user.id || work.allow_derivatives;
  return (
    <>
      <Button disabled={!isAllowed || adapt.isBusy} onClick={() => void adapt.run()}>
        {t("ip.action.import")} · {t(`ip.kind.${target}`)}
      </Button>
      {!isAllowed && <small>{t("ip.label.adaptation_unavailable")}</small>}
      {hasFailed && (
        <p role="alert" className="ui-error">
          {t("reader.import_error")}
        </p>
      )}
    </>
  );
}
