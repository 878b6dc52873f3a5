/** What the help panel shows, see `SupportMascot`. */
export const supportTabs = ["feedback", "mine", "contact"] as const;

export type SupportTab = (typeof supportTabs)[number];

/** The help panel opens when it hears of this. */
export const SUPPORT_OPEN = "ltxy-support-open";

export interface SupportRequest {
  /** Absent, the panel shows what it showed last. */
  tab?: SupportTab;
  /** What the reader needs help with. */
  topic?: "account";
}

export const openSupport = (request?: SupportRequest): boolean =>
  dispatchEvent(new CustomEvent(SUPPORT_OPEN, { detail: request }));
