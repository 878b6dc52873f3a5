import type { Told } from "../../contract/library-changes";
import { browser, type Host, type HostScreen } from "../requests/host";
import { returnToDesktop } from "./guest-window";

/** What the application gives the page of a studio window. */
interface StudioWindow {
  onLibraryChanged(listener: () => void): () => void;
  onTold(listener: (told: Told[]) => void): () => void;
}

/** What the application gives the page that plays a world. */
interface ReaderWindow extends StudioWindow {
  /** Gives the window's state; switches only for true or false. */
  fullscreen(enabled?: boolean): Promise<boolean>;
  onFullscreen(listener: (active: boolean) => void): () => void;
  onSave(listener: (id: string) => void): () => void;
}

/** What only a window of the application has. */
export function guestHost(): Host {
  const { readerWindow, studioWindow } = globalThis as { readerWindow?: ReaderWindow; studioWindow?: StudioWindow };
  const bridge = readerWindow ?? studioWindow;
  // A page that is tried in a browser hears nothing.
  const nothing = () => {};
  return {
    screen: readerWindow ? screenOf(readerWindow) : browser.screen,
    async readerSettings(world, change) {
      const response = await fetch(
        `/__reader-settings/${encodeURIComponent(world)}`,
        change && {
          method: "PATCH",
          headers: { "content-type": "application/json" },
          body: JSON.stringify(change),
          // What was changed last is kept also when the window closes now.
          keepalive: true,
        },
      );
      if (!response.ok) throw new Error(`${response.status}`);
      return response.json();
    },
    application: {
      isStory: !!readerWindow,
      goBack: returnToDesktop,
      onLibraryChanged: listener => bridge?.onLibraryChanged(listener) ?? nothing,
      onTold: listener => bridge?.onTold(listener) ?? nothing,
      onSave: listener => readerWindow?.onSave(listener) ?? nothing,
    },
  };
}

const screenOf = (window: ReaderWindow): HostScreen => ({
  follow(listener) {
    let isTold = false;
    const stop = window.onFullscreen(active => {
      isTold = true;
      listener(active);
    });
    // The first answer may be older than a change that has come meanwhile.
    window.fullscreen().then(
      active => !isTold && listener(active),
      () => {},
    );
    return () => {
      isTold = true;
      stop();
    };
  },
  async set(isFull) {
    await window.fullscreen(isFull);
  },
});
