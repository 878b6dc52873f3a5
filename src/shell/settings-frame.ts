import type { PageContext } from "../../kit/page-context";

/** What the tabs know of the dialog that they stand in. */
export interface SettingsFrame {
  ctx: PageContext;
  /** Draws the tab anew from the settings; the focus goes to the control that the selector names. */
  redraw(focus?: string): void;
  focus(selector: string): void;
}
