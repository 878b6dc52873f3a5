import type { DesktopBridge } from "../../contract/bridge";
import type { PageContext } from "../kit/page-context";

/** No guest window can be open yet, so nothing asks. */
export function connectReplica(_ctx: PageContext, _desktop: DesktopBridge, _refresh: () => void): void {}
