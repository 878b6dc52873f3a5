import type { ReactNode } from "react";
import { badgeOfTitle, frameClassOf } from "../../contract/member-titles";
import type { SiteUser } from "../../contract/online";
import "./person.css";
import { CosmicIcon } from "./cosmic-icon";

interface AvatarParts {
  /** An address, or a text that is shown as it is. */
  avatar?: string;
  /** The ring that they wear; without one there is none. */
  frame?: string;
  /** In pixels. */
  size?: number;
}

/** Somebody who really exists: round, where characters of a book are square. */
export const Avatar = ({ avatar = "", frame, size = 44 }: AvatarParts) => (
  <span
    className={`avatar${frame === undefined ? "" : ` rank-ava ${frameClassOf(frame)}`}`}
    style={{ "--size": `${size}px` } as React.CSSProperties}
  >
    <Portrait avatar={avatar} size={size} />
  </span>
);

function Portrait({ avatar, size }: { avatar: string; size: number }) {
  if (/^(?:\/|http)/.test(avatar)) return <img src={avatar} alt="" decoding="async" />;
  const isText = avatar && avatar !== "👤";
  return <span translate="no">{isText ? avatar : <CosmicIcon name="user" size={Math.round(size * 0.4)} />}</span>;
}

interface TitleParts {
  titleKey: string;
  /** Where it isn't called by its own name. */
  name?: string;
  tip?: string;
  children?: ReactNode;
}

/** The title that somebody wears, with the phase of the moon that belongs to it. */
export function TitleChip({ titleKey, name, tip, children }: TitleParts) {
  const { badge, name: ownName, desc } = badgeOfTitle(titleKey);
  return (
    <span className={`rank-title-chip title_fx_${badge}`} title={tip ? `${tip} · ${desc}` : desc}>
      <img src={`/uploads/ltxy-rank/badge_${badge}.svg`} alt="" width="16" height="16" />
      <b className={`title-name title_text_${badge}`}>{name || ownName}</b>
      {children}
    </span>
  );
}

/** A name in the ink that its owner has chosen. */
export const PersonName = ({ name, name_effect = "fx_0" }: Pick<SiteUser, "name"> & { name_effect?: string }) => (
  <b className={`fx-name ${name_effect}`} translate="no">
    {name}
  </b>
);
