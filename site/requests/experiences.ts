import { siteApi } from "./site-api";
import { readSiteToken } from "./site-token";

/** Lets the service know what a reader goes on with, for the strip of recent experiences. Nobody waits for it. */
export function postExperienceEvent(mode: "chat" | "story", event: "choose" | "resume", entityId = ""): void {
  if (!readSiteToken()) return;
  siteApi.post("/experiences/events", { mode, event, entity_id: entityId }).catch(() => {});
}
