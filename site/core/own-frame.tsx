import { type RefObject, useEffect, useRef, useState } from "react";

interface Props {
  /** The complete document. It runs by itself, and reaches the page only by messages. */
  html: string;
  title: string;
  className?: string;
  /** The frame's element, to tell its messages from those of others. */
  frame?: RefObject<HTMLIFrameElement | null>;
  /** The document has loaded. */
  onLoad?(): void;
}

/**
 * Shows a document of an author or a model. Written into the frame it would fall under the page's own content policy,
 * which refuses its scripts, so the host serves it from an address of its own.
 */
export function OwnFrame({ html, title, className, frame, onLoad }: Props) {
  const [shown, setShown] = useState<{ address: string } | { failure: string }>();
  const own = useRef<HTMLIFrameElement>(null);

  useEffect(() => {
    const leaving = new AbortController();
    addressOf(html, leaving.signal).then(
      address => !leaving.signal.aborted && setShown({ address }),
      (error: Error) => !leaving.signal.aborted && setShown({ failure: error.message || "本地组件加载失败" }),
    );
    return () => leaving.abort();
  }, [html]);

  if (!shown) return null;
  if ("failure" in shown) return <p role="alert">{shown.failure}</p>;
  return (
    <iframe
      ref={frame ?? own}
      src={shown.address}
      title={title}
      className={className}
      sandbox="allow-scripts allow-forms"
      referrerPolicy="no-referrer"
      onLoad={onLoad}
    />
  );
}

async function addressOf(html: string, signal: AbortSignal): Promise<string> {
  const response = await fetch("/__frames", {
    method: "POST",
    headers: { "content-type": "text/html; charset=utf-8" },
    body: html,
    signal,
  });
  if (!response.ok) throw new Error("无法打开本地组件");
  const { url } = (await response.json()) as { url?: unknown };
  if (typeof url !== "string" || !/^\/__frames\/[\w-]+$/.test(url)) throw new Error("组件地址无效");
  return url;
}
