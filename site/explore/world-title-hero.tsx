import type { RefObject } from "react";
import { Link } from "react-router";
import type { SiteWorldAnswer } from "../../contract/online";
import { titleClass } from "../../kit/world-titles";
import { ActionButton } from "../controls/action-button";
import { Outcome } from "../controls/outcome";
import { ButtonLink, TextButton } from "../controls/pieces";
import { useAction, useTold } from "../controls/use-action";
import { titleText } from "../languages/site-texts";
import { useLanguage } from "../languages/use-language";
import { isVideoUrl } from "../requests/uploads";
import { WorldCover } from "../worlds/world-cover";
import { WorldIcon } from "../worlds/world-icon";
import { tagNames } from "../worlds/world-palette";
import { costText, type Quota } from "./free-quota";

export type TitledWorld = SiteWorldAnswer["app"];

/** More signs than three columns hold lie flat. */
const MOST_UPRIGHT = 36;

interface HeroParts {
  world: TitledWorld;
  /** Absent until it is known. */
  quota?: Quota;
  /** Where the world is played. */
  entrance: string;
  enterButton: RefObject<HTMLAnchorElement | null>;
  onLike(): Promise<unknown>;
  onFavorite(): Promise<unknown>;
  onFollow(): Promise<unknown>;
  /** Gives what is told when it is sent. */
  onReport(): Promise<unknown>;
}

/** One world as a place to enter: what it looks like, how it is played, what it costs, and the way in. */
export function WorldTitleHero({ world, quota, entrance, enterButton, ...parts }: HeroParts) {
  const { lang, dir } = useLanguage();
  const text = (key: Parameters<typeof titleText>[0]) => titleText(key, lang);
  const { name, summary, tags, cover, char_card, mode, is_favorite, is_like, is_follow, creator } = world;
  const { play_count, rating_count, rating_sum, fav_count } = world;
  const isThere = !world.is_deleted;
  const told = useTold();
  const [favorite, like, follow, report] = [
    useAction(parts.onFavorite, told),
    useAction(parts.onLike, told),
    useAction(parts.onFollow, told),
    useAction(parts.onReport, told),
  ];
  const genre = tagNames(tags).filter(Boolean);
  const figure = new Intl.NumberFormat(lang);
  const average = new Intl.NumberFormat(lang, { minimumFractionDigits: 1, maximumFractionDigits: 1 });
  return (
    <header className="l-title-hero" lang={lang} dir={dir}>
      <div className="l-hero-art">
        <WorldCover app={world} isFirst />
      </div>
      <div className="l-hero-copy">
        {genre.length > 0 && (
          <p className="l-genre" translate="no">
            {genre.map(tag => (
              <span key={tag}>{tag}</span>
            ))}
          </p>
        )}
        <h1 className={name.length > MOST_UPRIGHT ? "flat long" : titleClass(name)} translate="no">
          {name}
        </h1>
        <p className="l-byline">
          {text("author")} <Author world={world} />
        </p>
        {/* Also without words it parts the author from the terms, and keeps the buttons at their height. */}
        <p className="l-lead" translate="no">
          {summary}
        </p>
        <dl className="l-terms">
          <div>
            <dt>{text("play")}</dt>
            <dd>{text(char_card ? "role" : mode === "advanced" ? "interactive" : "conversation")}</dd>
          </div>
          <div>
            <dt>{text("cost")}</dt>
            <dd>
              {quota ? costText(quota, lang) : " "}
              {quota?.workflow && <small>{text("workflow")}</small>}
            </dd>
          </div>
        </dl>
        <div className="l-hero-actions">
          <ButtonLink ref={enterButton} className="primary" to={entrance}>
            <WorldIcon name="portal" />
            {text("enter")}
            <WorldIcon name="arrow" />
          </ButtonLink>
          {isThere && (
            <>
              <ActionButton isPressed={is_favorite} action={favorite}>
                {text(is_favorite ? "saved" : "save")}
              </ActionButton>
              <ActionButton isPressed={is_like} action={like}>
                {text(is_like ? "liked" : "like")}
              </ActionButton>
            </>
          )}
        </div>
        <div className="ui-actions l-hero-quiet">
          {creator?.id && (
            <ActionButton className="text" action={follow}>
              {text(is_follow ? "following" : "follow")}
            </ActionButton>
          )}
          {isThere && (
            <TextButton disabled={report.isBusy} onClick={() => void report.run()}>
              {text("report")}
            </TextButton>
          )}
        </div>
        <div>
          <Outcome of={told} />
        </div>
        {isVideoUrl(cover) && (
          <details className="l-hero-film">
            <summary>{text("cover_preview")}</summary>
            <WorldCover app={world} detail />
          </details>
        )}
      </div>
      <dl className="l-tally">
        <div>
          <dd>{figure.format(play_count ?? 0)}</dd>
          <dt>{text("visits")}</dt>
        </div>
        {rating_count > 0 && (
          <div>
            <dd>{average.format(rating_sum / rating_count)}</dd>
            <dt>{text("rating")}</dt>
          </div>
        )}
        <div>
          <dd>{figure.format(Number(fav_count) || 0)}</dd>
          <dt>{text("saves")}</dt>
        </div>
      </dl>
      <div className="l-threshold">
        <WorldIcon name="portal" size={18} />
      </div>
    </header>
  );
}

function Author({ world: { is_anonymous, creator, author_name } }: { world: TitledWorld }) {
  const { lang } = useLanguage();
  if (is_anonymous) return titleText("anonymous", lang);
  const name = author_name || titleText("creator", lang);
  if (!creator?.id) return <span translate="no">{name}</span>;
  return (
    <Link to={`/user/${encodeURIComponent(creator.id)}`} translate="no">
      {creator.name || name}
    </Link>
  );
}
