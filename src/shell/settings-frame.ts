import type { PageContext } from "../../kit/page-context";

/** What the tabs know of the dialog that they stand in. */
export interface SettingsFrame {
  ctx: PageContext;
  /** Brings the tab in front up to date with the settings. Whoever writes there goes on. */
  redraw(): void;
  focus(selector: string): void;
}
