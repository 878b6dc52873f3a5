import { type RefObject, useEffect, useState } from "react";
import { ButtonLink } from "../controls/pieces";
import { titleText } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { WorldIcon } from "../worlds/world-icon";
import { costText, type Quota } from "./free-quota";

interface DockParts {
  name: string;
  quota?: Quota;
  entrance: string;
  /** The way in that stands on the page itself. */
  enterButton: RefObject<HTMLElement | null>;
}

/** In a narrow window the way in stays in reach once its button has left the view. */
export function WorldEntryDock({ name, quota, entrance, enterButton }: DockParts) {
  const { lang, dir } = useLanguage();
  const [isShown, setShown] = useState(false);
  useEffect(() => {
    const button = enterButton.current;
    if (!button || !("IntersectionObserver" in window)) return;
    const observer = new IntersectionObserver(seen => setShown(!seen.at(-1)?.isIntersecting), { threshold: 0.1 });
    observer.observe(button);
    return () => observer.disconnect();
  }, [enterButton]);
  return (
    <div
      className={`l-entry-dock${isShown ? " shown" : ""}`}
      role="group"
      aria-label={titleText("enter", lang)}
      lang={lang}
      dir={dir}
    >
      <WorldIcon name="portal" size={22} />
      <p>
        <b translate="no">{name}</b>
        <small>{quota && (quota.workflow ? titleText("workflow", lang) : costText(quota, lang))}</small>
      </p>
      <ButtonLink className="primary" to={entrance}>
        {titleText("enter_short", lang)}
      </ButtonLink>
    </div>
  );
}
