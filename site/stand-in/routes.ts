import type { StreamEvent } from "../../contract/guest";
import type { Record } from "./record";

export interface Call {
  record: Record;
  /** From the query of a GET, otherwise from the body. */
  members: { [name: string]: unknown };
  /** What the stars of the route stand for. */
  parts: string[];
  signal: AbortSignal;
  onEvent(event: StreamEvent): void;
}

export type Routes = { [route: string]: (call: Call) => unknown };
