import { useLayoutEffect, useRef } from "react";
import "./description.css";
import { showMessage } from "./message";

/** A world's introduction: its author's own words and pictures, which stay in their place on the page. */
export function Description({ text }: { text: string }) {
  const box = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (box.current) showMessage(box.current, text);
  }, [text]);
  return <div ref={box} className="l-description wr-prose" translate="no" />;
}
