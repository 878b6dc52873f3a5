type Events = WindowEventMap & DocumentEventMap;
type Heeds<Name extends string> = { [One in Name]: (event: One extends keyof Events ? Events[One] : Event) => unknown };

/** Heeds these events, by their names, until what it gives is called. */
export function listen<Name extends string>(heeds: Heeds<Name>, place: EventTarget = globalThis): () => void {
  const listening = new AbortController();
  for (const [name, heed] of Object.entries(heeds)) place.addEventListener(name, heed as EventListener, listening);
  return () => listening.abort();
}
