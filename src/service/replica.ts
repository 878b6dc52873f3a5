import type { DesktopBridge } from "../../contract/bridge";
import type { PageContext } from "../shell/page-context";

/** No guest window can be open yet, so nothing asks. */
export function connectReplica(_ctx: PageContext, _desktop: DesktopBridge, _refresh: () => void): void {}

const PLAIN_ID = /^[A-Za-z0-9_.-]+$/;

/** The form in which a book or draft id stands in an address of the studio. */
export function studioRouteId(id: string): string {
  if (PLAIN_ID.test(id) && id !== "." && id !== ".." && !id.startsWith("lt-edit-")) return id;
  const text = String.fromCharCode(...new TextEncoder().encode(id));
  return `lt-edit-${btoa(text).replaceAll("+", "-").replaceAll("/", "_").replace(/=+$/, "")}`;
}
