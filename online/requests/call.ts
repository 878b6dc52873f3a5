import type { StreamEvent } from "../../contract/guest";
import type { Fields } from "../../contract/loose-values";
import type { SchemeReply } from "../../desktop/platform/types";
import { ServiceRefusal } from "../../service/service-request";
import type { User } from "../readers/people";

/** A request, as the functions of a table get it. They name the records that they work on. */
export interface Call<Records> {
  site: Records;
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

export interface UserCall<Records> extends Call<Records> {
  user: User;
}

export type Answer<Who> = (call: Who, fields: Fields) => unknown;
/** "METHOD /path" to what answers it. A segment with a colon stands for any, and is handed over under its name. */
type Routes<Who> = Record<string, Answer<Who>>;

export interface Table<Records> {
  everybody?: Routes<Call<Records>>;
  /** Guests are refused. */
  users?: Routes<UserCall<Records>>;
  /** Who is banned is refused too: they can look on, and see to what is theirs. */
  writers?: Routes<UserCall<Records>>;
  administrators?: Routes<UserCall<Records>>;
  /** What lies outside "/api", by how its path begins. Such an address is asked without a token; nothing is a 404. */
  files?: Record<string, (site: Records, url: URL) => SchemeReply | undefined>;
}

export const notFound = (): ServiceRefusal => new ServiceRefusal("没有找到这项内容，它可能已被删除。", 404);

/** What a request names must be there. */
export function existing<Value>(value: Value | undefined): Value {
  if (value === undefined) throw notFound();
  return value;
}

export const alreadyHandled = (): ServiceRefusal => new ServiceRefusal("这项内容已经处理过了。", 409);
