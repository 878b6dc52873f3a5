import { isPicture } from "./talk";

/** A character's face, as a picture or a sign. */
export const Face = ({ avatar }: { avatar: string }) =>
  isPicture(avatar) ? (
    <img className="l-face" src={avatar} alt="" decoding="async" />
  ) : (
    <span className="l-face" aria-hidden="true" translate="no">
      {avatar || "🎭"}
    </span>
  );
