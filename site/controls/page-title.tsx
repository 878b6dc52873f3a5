import type { CSSProperties, ReactNode, Ref } from "react";
import { useLanguage } from "../languages/use-language";
import { useHost } from "../requests/host";

/** Opens the navigation where a narrow window hides it. */
export function MobileNavButton() {
  const { t } = useLanguage();
  const { application } = useHost();
  if (application) return null;
  return (
    <button
      type="button"
      className="mob-only mob-nav-inline"
      title={t("frame.open")}
      aria-label={t("frame.open")}
      onClick={() => dispatchEvent(new CustomEvent("mobnav"))}
    >
      ☰
    </button>
  );
}

interface TitleParts {
  children: ReactNode;
  style?: CSSProperties;
  /** At the end of the row. */
  sub?: ReactNode;
  /** Leads to the heading where it takes the focus. */
  ref?: Ref<HTMLHeadingElement>;
}

/** The head of a page. */
export const PageTitleRow = ({ children, style, sub, ref }: TitleParts) => (
  <div className="page-title-row" style={style}>
    <MobileNavButton />
    <h1 ref={ref} className="page-title" tabIndex={ref ? -1 : undefined}>
      {children}
    </h1>
    {sub}
  </div>
);
