import { useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import { isRecord, numberOf, textOf } from "../../contract/loose-values";
import type { WidgetState } from "../../kit/site-widget";
import { ask } from "../controls/ask";
import { copy, succeeds } from "../controls/copy";
import { Button, TextButton } from "../controls/pieces";
import { recall, recordIn } from "../requests/page-memory";
import { OwnFrame } from "./own-frame";
import { buildWidgetDocument } from "./widget-document";
import "./widget-runtime.css";

interface Props {
  /** The reply that holds the widget. */
  html: string;
  /** Names the place where the widget stands; what it keeps belongs to it. */
  scope: string;
  /** Where that lasts. The browser has only what hasn't arrived there yet. */
  keeper: WidgetKeeper;
  /** The reader wants the widget's result in the draft. */
  onApply(text: string): void;
  onClose(): void;
}

export interface WidgetKeeper {
  /** Null when nothing has been kept. */
  state: WidgetState | null;
  keep(state: WidgetState): Promise<unknown>;
}

const LONGEST_STATE = 200_000;
const LONGEST_RESULT = 16_000;
const MOST_WAITING = 50;

/** Runs a small page from a reply in a frame of its own. What it hands over goes no further than the draft. */
export function WidgetRuntime({ html, scope, keeper, onApply, onClose }: Props) {
  const [resets, setResets] = useState(0);
  const key = keyOf(scope);

  async function reset(forget: () => void): Promise<void> {
    if (!(await ask("重置这个组件的本机进度？聊天记录不会删除。", "重置组件"))) return;
    forget();
    setResets(resets + 1);
  }

  return (
    <Running
      key={`${resets} ${key}`}
      html={html}
      onApply={onApply}
      onClose={onClose}
      keeper={resets ? { ...keeper, state: null } : keeper}
      storageKey={key}
      opening={resets ? "正在重新启动…" : "正在启动互动组件…"}
      onReset={reset}
    />
  );
}

interface RunningProps extends Omit<Props, "scope"> {
  storageKey: string;
  opening: string;
  onReset(forget: () => void): Promise<void>;
}

function Running({ html, storageKey, keeper, opening, onApply, onClose, onReset }: RunningProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const channel = useMemo(() => crypto.randomUUID(), []);
  const [kept] = useState(() => keeper.state ?? {});
  const page = useMemo(() => buildWidgetDocument(html, { channel, state: kept }), [html, channel, kept]);
  const [status, setStatus] = useState(opening);
  const [failure, setFailure] = useState("");
  const [result, setResult] = useState("");
  const [height, setHeight] = useState<number>();
  // Going, the widget's last messages are read before its state is written.
  const hear = useWidgetMessages(channel, data => acts.get(data.action)?.(data));
  const store = useStateStore(storageKey, keeper, () => setStatus("本机存储已满，关闭后可能无法恢复。"));

  async function copyForWidget(id: unknown, text: string): Promise<void> {
    const source = frame.current?.contentWindow;
    const ok = await succeeds(copy(text));
    setStatus(ok ? "结果已复制，也可以直接填入消息。" : "浏览器未允许自动复制，请点击下方「复制结果」或「填入消息」。");
    source?.postMessage({ type: "ltxy-widget-reply", channel, id, ok }, "*");
  }

  function offer(data: Record<string, unknown>, told: string): string {
    const text = textOf(data.text).slice(0, LONGEST_RESULT);
    setResult(text);
    setStatus(told);
    return text;
  }

  const acts = new Map<unknown, (data: Record<string, unknown>) => unknown>([
    ["ready", () => setStatus("组件已就绪，可以直接操作。")],
    ["state", ({ state }) => store.keep(state)],
    ["copy", data => copyForWidget(data.id, offer(data, "正在复制…"))],
    ["candidate", data => offer(data, "结果已准备好，可复制或填入消息。")],
    ["apply", data => offer(data, "结果已准备好，请点击「填入消息」确认使用。")],
    ["notice", ({ message }) => setStatus(textOf(message).slice(0, 200))],
    ["error", ({ message }) => setFailure((textOf(message) || "组件未完成这次操作").slice(0, 240))],
    ["size", data => setHeight(Math.ceil(numberOf(data.height)) || undefined)],
    ["close", () => onClose()],
  ]);

  const copyResult = async () =>
    (await succeeds(copy(result)))
      ? setStatus("结果已复制。")
      : setFailure("浏览器暂不允许复制，可以使用「填入消息」。");

  return (
    <div className="l-widget" style={{ "--content": height && `${height}px` } as React.CSSProperties}>
      <div className="l-widget-head">
        <p role="status">{status}</p>
        <TextButton className="small" onClick={() => void onReset(store.forget)}>
          重置组件
        </TextButton>
      </div>
      <OwnFrame
        html={page}
        title="互动组件"
        frame={frame}
        onMessage={hear}
        onLoad={() => setStatus(now => (now === opening ? "组件已加载，可以开始操作。" : now))}
      />
      {failure && <p role="alert">组件提示：{failure}</p>}
      <footer>
        <p className="l-muted">组件结果只会填入草稿，确认发送后才会交给 AI。</p>
        <Button disabled={!result} onClick={() => void copyResult()}>
          复制结果
        </Button>
        <Button className="primary" disabled={!result} onClick={() => onApply(result)}>
          填入消息
        </Button>
      </footer>
    </div>
  );
}

/** A widget may send without end. Of each kind only the latest message is read, a few times a second. */
function useWidgetMessages(
  channel: string,
  receive: (data: Record<string, unknown>) => unknown,
): (message: unknown) => void {
  const waiting = useRef(new Map<string, Record<string, unknown>>());
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);

  function read(): void {
    timer.current = undefined;
    const messages = [...waiting.current.values()];
    waiting.current.clear();
    for (const data of messages) receive(data);
  }
  const readLast = useEffectEvent(read);
  useEffect(
    () => () => {
      clearTimeout(timer.current);
      readLast();
    },
    [],
  );

  return data => {
    if (!isRecord(data) || data.type !== "ltxy-widget" || data.channel !== channel) return;
    const kind = `${data.action} ${data.id}`;
    if (waiting.current.size < MOST_WAITING || waiting.current.has(kind)) waiting.current.set(kind, data);
    timer.current ??= setTimeout(read, 30);
  };
}

/** Writes a widget's state a moment after its last change, and before the widget goes. */
function useStateStore(key: string, keeper: WidgetKeeper, onFull: () => void) {
  const waiting = useRef<{ text: string; timer: ReturnType<typeof setTimeout> }>(null);
  const isForgotten = useRef(false);

  function write(): void {
    if (!waiting.current) return;
    clearTimeout(waiting.current.timer);
    const { text } = waiting.current;
    waiting.current = null;
    let isFull = false;
    try {
      localStorage.setItem(key, text);
    } catch {
      isFull = true;
    }
    const forget = () => localStorage.getItem(key) === text && localStorage.removeItem(key);
    keeper.keep(JSON.parse(text)).then(forget, () => isFull && onFull());
  }
  const onLeave = useEffectEvent(write);
  useEffect(() => onLeave, []);

  function keep(state: unknown): void {
    const text = JSON.stringify(state);
    if (isForgotten.current || !isState(state)) return;
    if (text.length > LONGEST_STATE) {
      onFull();
      return;
    }
    clearTimeout(waiting.current?.timer);
    waiting.current = { text, timer: setTimeout(write, 100) };
  }

  return {
    keep,
    forget() {
      keep({});
      write();
      isForgotten.current = true;
    },
  };
}

const keyOf = (scope: string): string => `ltxy-widget-v1:${scope}`;

/** What a widget has kept last, until that has arrived where it lasts. */
export function stateOnItsWay(scope: string): WidgetState | null {
  const state = recordIn(recall(keyOf(scope)));
  return isState(state) ? state : null;
}

const isState = (value: unknown): value is WidgetState =>
  isRecord(value) && Object.values(value).every(text => typeof text === "string");
