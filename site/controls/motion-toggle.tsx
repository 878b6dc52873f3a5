import { useContext } from "react";
import { useLanguage } from "../languages/use-language";
import { realmContext } from "./realm-context";

/** Stops and starts the sky. Where it can't move, it says why. */
export function MotionToggle({ sidebar = false }: { sidebar?: boolean }) {
  const { t } = useLanguage();
  const motion = useContext(realmContext);
  if (!motion) return null;
  const { reduced, author, wanted, toggle } = motion;
  if (reduced || author)
    return (
      <span className={`l-cinematic-static${sidebar ? " l-global-motion-static" : ""}`}>
        {t(author ? "frame.author_backdrop" : "frame.still_backdrop")}
      </span>
    );
  return (
    <button
      type="button"
      className={`l-cinematic-motion${sidebar ? " l-global-motion-action" : ""}`}
      aria-pressed={wanted}
      aria-label={t(wanted ? "frame.pause_motion" : "frame.play_motion")}
      title={t("frame.motion_hint")}
      onClick={toggle}
    >
      <svg
        width="14"
        height="14"
        viewBox="0 0 24 24"
        fill="none"
        stroke="currentColor"
        strokeWidth="1.65"
        strokeLinejoin="round"
        aria-hidden="true"
      >
        <path d={wanted ? "M5 3h5v18H5zM14 3h5v18h-5z" : "M6 3.5 20 12 6 20.5z"} />
      </svg>
      <span>{t(wanted ? "frame.pause_stars" : "frame.play_stars")}</span>
    </button>
  );
}
