import { createContext } from "react";

/** Whether the sky behind the page moves, and what decides that. */
export interface BackgroundMotion {
  /** The reader's choice. */
  wanted: boolean;
  active: boolean;
  /** The system asks for less movement. */
  reduced: boolean;
  /** The page shows a world's own background instead. */
  author: boolean;
  toggle(): void;
}

/** Null where there is no sky. */
export const realmContext = createContext<BackgroundMotion | null>(null);
