import { Link, useLocation } from "react-router";
import { CosmicIcon } from "../controls/cosmic-icon";
import { navigationLabel } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { isWithin } from "./site-navigation";

/** The five links at the foot of a narrow window, each with the places that it stands for. */
const links = [
  { key: "explore", to: "/", icon: "explore", roots: [] },
  { key: "library", to: "/stories", icon: "stories", roots: ["/stories", "/comics", "/dramas"] },
  { key: "create", to: "/studio", icon: "create", roots: ["/studio", "/workshop"] },
  { key: "xiyu", to: "/xiyu", icon: "xiyu", roots: ["/xiyu"] },
  { key: "user", to: "/user", icon: "user", roots: [] }, // below it stand others
] as const;

export function MobileNavigation() {
  const { lang } = useLanguage();
  const path = useLocation().pathname.replace(/\/+$/, "") || "/";
  return (
    <nav className="l-mobile-nav" aria-label={navigationLabel("nav", lang)}>
      {links.map(({ key, to, icon, roots }) => {
        const isHere = path === to || roots.some(root => isWithin(path, root));
        return (
          <Link key={key} to={to} aria-current={isHere ? "page" : undefined}>
            <CosmicIcon name={icon} size={21} />
            <span>{navigationLabel(key, lang)}</span>
          </Link>
        );
      })}
    </nav>
  );
}
