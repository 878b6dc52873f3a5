import { type RefObject, useEffect, useEffectEvent, useRef, useState } from "react";
import { behindGate, hearFrame } from "../../kit/frame-messages";
import { describeRequestError } from "../requests/site-api";

interface Props {
  /** The complete document. It runs by itself, and reaches the page only by messages. */
  html: string;
  title: string;
  /** The frame's element, to send it messages. */
  frame?: RefObject<HTMLIFrameElement | null>;
  /** Hears what the document tells its parent. */
  onMessage?(message: unknown): void;
  /** The document has loaded. */
  onLoad?(): void;
}

/**
 * Shows a document of an author or a model. Written into the frame it would fall under the page's own content policy,
 * which refuses its scripts, so the host serves it from an address of its own.
 */
export function OwnFrame({ html, title, frame, onMessage = () => {}, onLoad }: Props) {
  const [shown, setShown] = useState<{ address: string; loads: number } | { failure: string }>();
  const own = useRef<HTMLIFrameElement>(null);
  const element = frame ?? own;
  useKeptFocus(element, () => setShown({ failure: "这个互动页面反复抢占键盘，已经停止运行。" }));
  const receive = useEffectEvent(onMessage);
  useEffect(
    () =>
      hearFrame(() => element.current, {
        receive,
        onFlood: () => setShown({ failure: "这个互动页面不停地发送消息，已经停止运行。" }),
      }),
    [element],
  );

  useEffect(() => {
    const leaving = new AbortController();
    addressOf(html, leaving.signal).then(
      address => !leaving.signal.aborted && setShown({ address, loads: 0 }),
      (error: Error) =>
        !leaving.signal.aborted &&
        setShown({ failure: error.message ? describeRequestError(error) : "本地组件加载失败" }),
    );
    return () => leaving.abort();
  }, [html]);

  if (!shown) return null;
  if ("failure" in shown) return <p role="alert">{shown.failure}</p>;
  const { address, loads } = shown;
  return (
    <iframe
      // A document that loads itself anew gets a new frame: nobody hears the second one in the same.
      key={`${address} ${loads >> 1}`}
      ref={element}
      src={address}
      title={title}
      sandbox="allow-scripts allow-forms"
      referrerPolicy="no-referrer"
      onLoad={() => {
        setShown({ address, loads: loads + 1 });
        onLoad?.();
      }}
    />
  );
}

const MOST_THEFTS = 3;
const QUICKEST_HAND_MS = 100;
/** While a model writes on the same machine, a frame needs that long to take the focus. */
const SLOWEST_THIEF_MS = 2000;

/**
 * What the reader types in the page goes to the page. Nobody presses a key or a button here and the next moment one there,
 * and a mouse has to be over the frame first. A document may begin in its first field, once, unless it is only to be looked at.
 */
function useKeptFocus(frame: RefObject<HTMLIFrameElement | null>, onThief: () => void): void {
  const stop = useEffectEvent(onThief);
  useEffect(() => {
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    let touched = Number.NEGATIVE_INFINITY;
    let thefts = 0;
    let hasBegun = false;
    let place = document.activeElement;
    const touch = (event: Event) => {
      touched = event instanceof KeyboardEvent && event.key === "Tab" ? Number.NEGATIVE_INFINITY : performance.now();
    };
    document.addEventListener("pointerdown", touch, options);
    document.addEventListener("keydown", touch, options);
    const note = ({ target }: Event) => {
      place = target as Element;
    };
    document.addEventListener("focusin", note, options);
    const look = ({ target }: Event) => {
      if (target !== window || !document.hasFocus()) return;
      const since = performance.now() - touched;
      // The window keeps the focus, but a frame has it. Which one, isn't told yet.
      setTimeout(() => document.activeElement === frame.current && judge(since));
    };
    const judge = (since: number) => {
      const isInReach = frame.current?.matches(":hover") || matchMedia("(any-pointer: coarse)").matches;
      const thiefMs = hasBegun && !isInReach ? SLOWEST_THIEF_MS : QUICKEST_HAND_MS;
      hasBegun = true;
      if (!frame.current?.closest("[inert]") && since > thiefMs) return;
      if (++thefts > MOST_THEFTS) stop();
      else giveBack();
    };
    const giveBack = () => {
      window.focus();
      if (place instanceof HTMLElement) place.focus({ preventScroll: true });
    };
    window.addEventListener("blur", look, options);
    return () => listening.abort();
  }, [frame]);
}

async function addressOf(html: string, signal: AbortSignal): Promise<string> {
  const response = await fetch("/__frames", {
    method: "POST",
    headers: { "content-type": "text/html; charset=utf-8" },
    body: behindGate(html),
    signal,
  });
  if (!response.ok) throw new Error("无法打开本地组件");
  const { url } = (await response.json()) as { url?: unknown };
  if (typeof url !== "string" || !/^\/__frames\/[\w-]+$/.test(url)) throw new Error("组件地址无效");
  return url;
}
