import { type RefObject, useEffect, useState } from "react";
import { flushSync } from "react-dom";
import { listen } from "../requests/listen";
import { ALL, loadOlder } from "./conversations";
import type { Play } from "./play-state";

/** True while the story is printed: then all of it must be there. Paper doesn't wait, so what has to be fetched comes before. */
export function usePrinting(play: Play, list: RefObject<HTMLElement | null>): boolean {
  const [isPrinting, setPrinting] = useState(false);
  useEffect(() => {
    const begin = () => flushSync(() => setPrinting(true));
    const end = () => setPrinting(false);
    // On a Mac Ctrl+P moves the caret up a line.
    const command = navigator.platform.startsWith("Mac") ? "metaKey" : "ctrlKey";
    const fetchAndPrint = async (event: KeyboardEvent) => {
      if (event.defaultPrevented || !event[command] || !/^p$/i.test(event.key)) return;
      event.preventDefault();
      await loadOlder(play, ALL);
      begin();
      const pictures = [...(list.current?.querySelectorAll("img") ?? [])];
      for (const picture of pictures) picture.loading = "eager";
      await Promise.allSettled(pictures.map(picture => picture.decode()));
      print();
    };
    return listen({ keydown: fetchAndPrint, beforeprint: begin, afterprint: end });
  }, [play, list]);
  return isPrinting;
}
