import type { ReactNode } from "react";
import { Link, useLocation } from "react-router";
import { navSectionText } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { WorkKindIcon } from "../works/work-kind-icon";

interface NavigationParts {
  /** Called for a press on any entry. */
  onNavigate(): void;
  isAdmin: boolean;
  renderIcon(key: string): ReactNode;
}

interface Entry {
  path: string;
  label: string;
  icon: ReactNode;
  /** The entry doesn't stand for the pages below its own. */
  isExact?: boolean;
}

/** Where one can go on the site. */
export function SiteNavigation({ onNavigate, isAdmin, renderIcon }: NavigationParts) {
  const { pathname } = useLocation();
  const { lang, t } = useLanguage();
  const own = (key: Parameters<typeof navSectionText>[0]) => navSectionText(key, lang);
  const sections: [label: string, entries: Entry[]][] = [
    [
      own("discover"),
      [
        { path: "/", label: t("explore"), icon: renderIcon("explore"), isExact: true },
        { path: "/xiyu", label: t("xiyu"), icon: renderIcon("xiyu") },
        { path: libraryRoute(pathname), label: own("library"), icon: <WorkKindIcon name="novel" /> },
      ],
    ],
    [
      own("creators"),
      [
        { path: "/studio", label: t("create"), icon: renderIcon("create") },
        { path: "/workshop", label: t("workshop"), icon: renderIcon("create"), isExact: true },
      ],
    ],
    [
      own("account"),
      [
        { path: "/checkin", label: t("checkin"), icon: renderIcon("checkin") },
        { path: "/social", label: own("social"), icon: renderIcon("chat") },
        { path: "/user", label: t("user"), icon: renderIcon("user"), isExact: true },
        ...(isAdmin
          ? [
              { path: "/admin", label: t("admin"), icon: renderIcon("admin") },
              { path: "/workshop/reviews", label: t("ip.action.review"), icon: renderIcon("admin") },
            ]
          : []),
      ],
    ],
  ];
  return (
    <nav aria-label={own("nav")}>
      {sections.map(([title, entries]) => (
        <section key={title}>
          <p className="side-section-label">{title}</p>
          {entries.map(({ path, label, icon, isExact }) => {
            const isHere = isExact ? pathname === path : isWithin(pathname, path);
            return (
              <Link
                key={label}
                className={`nav-item${isHere ? " active" : ""}`}
                aria-current={isHere ? "page" : undefined}
                to={path}
                title={label}
                aria-label={label}
                onClick={onNavigate}
              >
                <span className="ic">{icon}</span>
                <span className="t">{label}</span>
              </Link>
            );
          })}
        </section>
      ))}
    </nav>
  );
}

export const isWithin = (path: string, root: string): boolean => path === root || path.startsWith(`${root}/`);

const libraries = ["/stories", "/comics", "/dramas"];

/** The library leads to the kind of works that the reader is among. */
export const libraryRoute = (path: string): string => libraries.find(root => isWithin(path, root)) ?? "/stories";
