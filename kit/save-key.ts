/** Saves at Ctrl+S or ⌘S, at which the browser would keep its page as a file. Gives what ends that. */
export function onSaveKey(place: EventTarget, save: () => void): () => void {
  const listen = (event: Event) => {
    if (!isSaveKey(event as KeyboardEvent)) return;
    event.preventDefault();
    save();
  };
  place.addEventListener("keydown", listen);
  return () => place.removeEventListener("keydown", listen);
}

/** On a keyboard without Latin letters the key is known by its place. */
export const isSaveKey = ({ ctrlKey, metaKey, altKey, key, code }: KeyboardEvent): boolean =>
  (ctrlKey || metaKey) && !altKey && (/^[a-z]$/i.test(key) ? key.toLowerCase() === "s" : code === "KeyS");
