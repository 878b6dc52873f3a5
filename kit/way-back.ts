/**
 * Android's way back closes what lies over the page, and doesn't leave the page. The browser sees to that only for dialogs
 * that its own Escape may close. What refuses to close is asked again the next time. Gives what ends this.
 */
export function closeByWayBack(close: () => void): () => void {
  // Elsewhere it is the Escape key, to which everything listens by itself.
  if (!("CloseWatcher" in window) || !matchMedia("(pointer: coarse)").matches) return () => {};
  let watcher: CloseWatcher;
  const watch = () => {
    watcher = new CloseWatcher();
    watcher.onclose = () => {
      watch();
      close();
    };
  };
  watch();
  return () => watcher.destroy();
}
