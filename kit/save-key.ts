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

export const isSaveKey = (event: KeyboardEvent): boolean => commandOf(event) === "s";

/** Whether a key takes a step back, or does it again. */
export function stepOfKey(event: KeyboardEvent): "back" | "forth" | undefined {
  const command = commandOf(event);
  if (command === "z") return event.shiftKey ? "forth" : "back";
  return command === "y" ? "forth" : undefined;
}

/** The letter that is pressed with Ctrl or ⌘. On a keyboard without Latin letters the key is known by its place. */
export const commandOf = ({ ctrlKey, metaKey, altKey, key, code }: KeyboardEvent): string | false =>
  (ctrlKey || metaKey) && !altKey && (/^[a-z]$/i.test(key) ? key : code.replace("Key", "")).toLowerCase();
