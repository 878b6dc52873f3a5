import { useEffect, useState } from "react";

/** What the host gives the play page of its window. */
interface ReaderWindow {
  /** Gives the window's state; switches only for true or false. */
  fullscreen(enabled?: boolean): Promise<boolean>;
  onFullscreen(listener: (active: boolean) => void): () => void;
}

const readerWindow = () => (globalThis as { readerWindow?: ReaderWindow }).readerWindow;

/** The window is in full screen. Where the host doesn't say, as in the studio, the document knows. */
export function useFullscreen(): boolean {
  const [isActive, setActive] = useState(false);
  useEffect(() => {
    const host = readerWindow();
    if (!host) {
      const follow = () => setActive(!!document.fullscreenElement);
      follow();
      document.addEventListener("fullscreenchange", follow);
      return () => document.removeEventListener("fullscreenchange", follow);
    }
    let isTold = false;
    const stop = host.onFullscreen(active => {
      isTold = true;
      setActive(active);
    });
    // The first answer may be older than a change that has come meanwhile.
    host.fullscreen().then(
      active => !isTold && setActive(active),
      () => {},
    );
    return () => {
      isTold = true;
      stop();
    };
  }, []);
  return isActive;
}

export async function setFullscreen(isActive: boolean): Promise<void> {
  const host = readerWindow();
  if (host) await host.fullscreen(isActive);
  else if (isActive) await document.documentElement.requestFullscreen();
  else if (document.fullscreenElement) await document.exitFullscreen();
}
