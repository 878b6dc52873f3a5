import type { WorldApp } from "../../contract/play";
import { pictureAddress } from "../../kit/picture-address";
import { TextLink } from "../controls/pieces";
import { titleText } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { WorldCover } from "./world-cover";
import { WorldIcon } from "./world-icon";
import { worldStyleVars } from "./world-palette";

interface ArrivalParts {
  app: WorldApp;
  /** A draft has none. */
  hasTitlePage: boolean;
}

/** The world introduces itself to a conversation without a word. */
export function WorldArrival({ app, hasTitlePage }: ArrivalParts) {
  const { lang, dir } = useLanguage();
  const ours = { lang, dir };
  const world = { ...app, cover: pictureAddress(app.cover) };
  return (
    <section className="l-arrival" style={worldStyleVars(world)}>
      <WorldCover app={world} />
      <div>
        <h2 translate="no">{app.name}</h2>
        {app.summary ? <p translate="no">{app.summary}</p> : <p {...ours}>{titleText("opening", lang)}</p>}
        {hasTitlePage && (
          <TextLink to={`/app/${encodeURIComponent(app.id)}`} {...ours}>
            <WorldIcon name="back" />
            {titleText("titlepage", lang)}
          </TextLink>
        )}
      </div>
    </section>
  );
}
