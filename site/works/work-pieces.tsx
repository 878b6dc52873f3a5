import { type ReactNode, useEffect, useState } from "react";
import { Link } from "react-router";
import type { CreativeWork, OutlineEntry, WorkKind, WorkSource, WorkStatus } from "../../contract/works";
import { CosmicIcon } from "../controls/cosmic-icon";
import { ButtonLink } from "../controls/pieces";
import { workshopText } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { kindRoutes, written } from "./creative-work";
import "./work-pieces.css";

const kinds: WorkKind[] = ["novel", "comic", "motion_comic"];

const statusClasses: Partial<Record<WorkStatus, string>> = {
  pending: "running",
  published: "done",
  rejected: "failed",
};

/** Where the draft stands, and whether an earlier state of it is public all the same. */
export function WorkStatusBadge({ work }: { work: Partial<Pick<CreativeWork, "status" | "published_revision_id">> }) {
  const { t } = useLanguage();
  const { status = "draft", published_revision_id } = work;
  return (
    <span className={`of-status ${statusClasses[status] ?? ""}`}>
      {t(`ip.status.${status}`)}
      {published_revision_id && status !== "published" && <small> · {t("ip.label.published_version")}</small>}
    </span>
  );
}

interface FieldParts {
  label: string;
  /** The control. */
  children: ReactNode;
  hint?: string;
}

export const IpField = ({ label, children, hint }: FieldParts) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: the control comes from the caller
  <label className="ui-field">
    {label}
    {children}
    {hint && <small>{hint}</small>}
  </label>
);

interface TabParts {
  kind: WorkKind;
  /** The workshop writes novels only, and stays where it is. */
  workshop?: boolean;
  onChange?(kind: WorkKind): void;
}

export function WorkKindTabs({ kind, workshop = false, onChange }: TabParts) {
  const { t } = useLanguage();
  return (
    <nav className="wr-tabs" aria-label={t("ip.workshop.title")}>
      {workshop ? (
        <button type="button" aria-pressed={kind === "novel"} onClick={() => onChange?.("novel")}>
          {t("ip.kind.novel")}
        </button>
      ) : (
        kinds.map(one => (
          <Link key={one} to={kindRoutes[one]} aria-current={one === kind ? "page" : undefined}>
            {t(`ip.kind.${one}`)}
          </Link>
        ))
      )}
    </nav>
  );
}

const REVISION_LETTERS = 12;

/** From which works this one comes. */
export function LineageNote({ source }: { source?: Partial<WorkSource> }) {
  const { t } = useLanguage();
  if (!source || source.type === "original") return null;
  const chain = (source.attribution ?? []).map(({ title, author_name }) =>
    [title, author_name].filter(Boolean).join(" / "),
  );
  return (
    <aside className="lip-lineage">
      <b>{t("ip.label.lineage")}</b>
      <span {...written}>{chain.join(" → ") || source.title || source.type}</span>
      {source.revision_id && (
        <small>
          {t("ip.label.revision")} <span dir="ltr">{source.revision_id.slice(0, REVISION_LETTERS)}</span>
        </small>
      )}
    </aside>
  );
}

/** The chapters that a model proposes. */
export function OutlineProposal({ outline }: { outline?: OutlineEntry[] }) {
  const { t } = useLanguage();
  const entries = Array.isArray(outline) ? outline : [];
  return (
    <section className="lip-outline">
      <h3>{t("ip.workflow.outline_title")}</h3>
      <p className="l-muted">{t("ip.workflow.outline_notice")}</p>
      <ol>
        {entries.map(({ title, brief }, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: an entry is its place
          <li key={place}>
            <b dir="auto">{title}</b>
            <p dir="auto">{brief}</p>
          </li>
        ))}
      </ol>
    </section>
  );
}

const NAVIGATION = "lip-site-navigation";

/** Opens the navigation where a narrow window hides it. The sheet shows it only there. */
export function IpMobileToolbar() {
  const { t } = useLanguage();
  const [navigation, setNavigation] = useState<{ id: string; isOpen: boolean }>();
  useEffect(() => {
    const bar = document.querySelector(".l-universe-app .sidebar");
    if (!bar) return;
    bar.id ||= NAVIGATION;
    const look = () => setNavigation({ id: bar.id, isOpen: bar.classList.contains("mobile-open") });
    look();
    const watch = new MutationObserver(look);
    watch.observe(bar, { attributeFilter: ["class"] });
    return () => watch.disconnect();
  }, []);
  return (
    <div className="lip-mobile">
      <button
        type="button"
        title={t("frame.open")}
        aria-label={t("frame.open")}
        aria-haspopup="dialog"
        aria-expanded={navigation?.isOpen}
        aria-controls={navigation?.id}
        onClick={() => dispatchEvent(new CustomEvent("mobnav"))}
      >
        <CosmicIcon name="menu" />
      </button>
      <b>{t("appName")}</b>
    </div>
  );
}

/** Leads from the studio, where worlds are written, to where novels are. */
export function NovelWorkshopEntry() {
  const { lang, dir } = useLanguage();
  return (
    <aside className="lip-studio-entry" lang={lang} dir={dir}>
      <div>
        <h2>{workshopText("小说创意工坊")}</h2>
        <p className="l-muted">{workshopText("从空白开始，或导入已有文字，整理章纲、打磨正文，再提交审核。")}</p>
      </div>
      <ButtonLink to="/workshop?kind=novel">{workshopText("创作小说")}</ButtonLink>
    </aside>
  );
}
