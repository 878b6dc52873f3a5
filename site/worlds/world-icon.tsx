import { icon } from "../../kit/icons";
import "./world-icon.css";

const drawings = {
  add: "plus",
  arrow: "arrow-right",
  back: "arrow-left",
  search: "search",
  chat: "chat",
  spark: "spark",
  bookmark: "bookmark",
  compass: "needle",
  portal: "portal",
  play: "play",
  pause: "pause",
};

/** These point along the line of the page, or back. */
const arrows = new Set(["arrow", "back"]);

/** An outline in the colour of the text beside it. */
export function WorldIcon({ name, size = 16 }: { name: keyof typeof drawings; size?: number }) {
  const className = arrows.has(name) ? "l-world-icon along" : "l-world-icon";
  // biome-ignore lint/security/noDangerouslySetInnerHtml: a drawing of our own
  return <span className={className} dangerouslySetInnerHTML={{ __html: `${icon(drawings[name], size)}` }} />;
}
