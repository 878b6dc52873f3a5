import { useLayoutEffect, useRef, useState } from "react";
import { copiesAddresses } from "../controls/copy-address";
import "./description.css";
import { showMessage } from "./message";

/** A world's introduction: its author's own words and pictures, which stay in their place on the page. */
export function Description({ text }: { text: string }) {
  const box = useRef<HTMLDivElement>(null);
  const [note, setNote] = useState("");
  useLayoutEffect(() => {
    if (box.current) showMessage(box.current, text);
  }, [text]);
  const linkKeys = {
    ...copiesAddresses(({ info = "", alert = "" }) => setNote(info || alert)),
    // It lies over the text, and whoever goes on doesn't need it any more.
    onBlur: () => setNote(""),
  };
  return (
    <>
      <p role="status" className="l-link-note">
        {note}
      </p>
      <div ref={box} className="l-description wr-prose" translate="no" {...linkKeys} />
    </>
  );
}
