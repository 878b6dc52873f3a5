import type { StreamEvent } from "../contract/guest";
import type { Fields } from "../contract/loose-values";
import type { SchemeReply } from "../desktop/platform/types";
import { ServiceRefusal } from "../src/service/service-request";
import type { User } from "./people";
import type { Site } from "./site";

/** A request, as the functions of a table get it. */
export interface Call {
  site: Site;
  /** Absent for a guest. */
  user?: User;
  method: string;
  /** Decoded, without the leading "/api". */
  path: string;
  /** As they came, for whoever hands the request on. */
  query: Record<string, string>;
  body: Fields;
  /** Sends one step of a streamed answer. What is refused before the first step is an ordinary refusal. */
  onEvent(event: StreamEvent): void;
  /** Aborted when nobody waits for the answer any more. What is to be stored goes on all the same. */
  left: AbortSignal;
}

export interface UserCall extends Call {
  user: User;
}

export type Answer<Who extends Call> = (call: Who, fields: Fields) => unknown;
/** "METHOD /path" to what answers it. A segment with a colon stands for any, and is handed over under its name. */
type Routes<Who extends Call> = Record<string, Answer<Who>>;

export interface Table {
  everybody?: Routes<Call>;
  /** Guests are refused. */
  users?: Routes<UserCall>;
  administrators?: Routes<UserCall>;
  /** What lies outside "/api", by how its path begins. Such an address is asked without a token; nothing is a 404. */
  files?: Record<string, (site: Site, url: URL) => SchemeReply | undefined>;
}

export const notFound = (): ServiceRefusal => new ServiceRefusal("没有找到这项内容，它可能已被删除。", 404);
