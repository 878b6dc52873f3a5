import { createContext, use } from "react";
import type { Told } from "../../contract/library-changes";
import type { ReaderPatch, ReaderSettings } from "../../contract/reader-settings";
import { listen } from "./listen";

/**
 * Where a page lives: a window of the application, or a tab of an ordinary browser. The entry makes the record and hands
 * it down. What it hasn't got isn't drawn.
 */
export interface Host {
  /** Absent where a page can't fill the screen. */
  screen?: HostScreen;
  /** Gives what the reader has set for a world, after the change if there is one. Absent, the browser keeps it. */
  readerSettings?(world: string, change?: ReaderPatch): Promise<ReaderSettings>;
  /** Absent in a browser, where nothing leads to the application's own pages. */
  application?: Application;
}

export interface HostScreen {
  /** Calls back with the state now and with each new one, until the result is called. */
  follow(listener: (isFull: boolean) => void): () => void;
  set(isFull: boolean): Promise<void>;
}

export interface Application {
  /** The window is a story's and has a storage of its own: the next one about the same world may be another's. */
  isStory: boolean;
  /** The window closes, and the reader is back in the main window, with what was opened there before them. */
  goBack(): void;
  /** Calls back when the main window has loaded its library anew, until the result is called. */
  onLibraryChanged(listener: () => void): () => void;
  /** Calls back when others have changed something in the library, until the result is called. */
  onTold(listener: (told: Told[]) => void): () => void;
  /** Calls back when the window is brought forward for one of its conversations, until the result is called. */
  onSave(listener: (id: string) => void): () => void;
}

/** An ordinary browser. */
export const browser: Host = {
  ...(globalThis.document?.fullscreenEnabled && {
    screen: {
      follow(listener) {
        const tell = () => listener(!!document.fullscreenElement);
        tell();
        return listen({ fullscreenchange: tell }, document);
      },
      async set(isFull) {
        if (isFull) await document.documentElement.requestFullscreen();
        else if (document.fullscreenElement) await document.exitFullscreen();
      },
    },
  }),
};

export const HostContext = createContext<Host>(browser);

export const useHost = (): Host => use(HostContext);
