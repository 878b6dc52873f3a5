import { Link } from "react-router";
import type { WorldApp } from "../../contract/play";
import { pictureAddress } from "../../src/kit/picture-address";
import { WorldCover } from "./world-cover";
import { WorldIcon } from "./world-icon";
import { worldStyleVars } from "./world-palette";

/** The world introduces itself to a conversation without a word. */
export function WorldArrival({ app }: { app: WorldApp }) {
  const world = { ...app, cover: pictureAddress(app.cover) };
  return (
    <section className="l-arrival" style={worldStyleVars(world)}>
      <WorldCover app={world} />
      <div>
        <h1 translate="no">{app.name}</h1>
        <p translate="no">{app.summary || "写下你的行动，与这个世界的第一幕相遇。"}</p>
        <Link className="wr-btn text" to={`/app/${app.id}`}>
          <WorldIcon name="back" />
          世界扉页
        </Link>
      </div>
    </section>
  );
}
