import { type FormEvent, Fragment, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { SearchAnswer, SearchHit } from "../../contract/play";
import { Dialog } from "../controls/dialog";
import { findMessage, goToMessage } from "../conversation/find-message";
import "./session-search.css";

interface Props {
  find(text: string, offset: number): Promise<SearchAnswer>;
  /** Shows the hit's conversation, with its message on the page. False when the reader stays where they are. */
  select(hit: SearchHit): Promise<boolean>;
  onClose(): void;
}

const kinds = { title: "会话标题", query: "玩家输入", answer: "作品回复" } as const;

/** Looks for a place in all conversations with the world, and goes there. */
export function SessionSearch({ find, select, onClose }: Props) {
  const [found, setFound] = useState<{ text: string; items: SearchHit[]; next: number | null }>();
  const [status, setStatus] = useState("输入关键词，按 Enter 搜索。");
  const [isSearching, setSearching] = useState(false);
  const [isOpening, setOpening] = useState(false);
  /** Rises with each search, so that only the latest one shows what it finds, and none after closing. */
  const latest = useRef(0);
  const field = useRef<HTMLInputElement>(null);
  useEffect(
    () => () => {
      latest.current++;
    },
    [],
  );

  function submit(event: FormEvent): void {
    event.preventDefault();
    const text = field.current?.value.trim().replace(/\s+/g, " ");
    if (text) void search(text, []);
    else field.current?.focus();
  }

  async function search(text: string, before: SearchHit[], offset = 0): Promise<void> {
    const number = ++latest.current;
    setFound({ text, items: before, next: null });
    setSearching(true);
    setStatus("正在搜索…");
    try {
      const answer = await find(text, offset);
      if (number !== latest.current) return;
      const items = [...before, ...answer.items];
      setFound({ text, items, next: answer.next });
      setStatus(items.length > 0 ? `已显示 ${items.length} 条匹配` : "暂无搜索结果");
    } catch (error) {
      if (number !== latest.current) return;
      // What is there stays, and the next page can be asked for again.
      setFound({ text, items: before, next: offset || null });
      setStatus((error as Error).message || "搜索失败，请重试。");
    }
    setSearching(false);
  }

  async function open(hit: SearchHit): Promise<void> {
    if (isOpening) return;
    const number = latest.current;
    const { href } = location;
    setOpening(true);
    setStatus("正在打开会话…");
    try {
      const isShown = await select(hit);
      if (number !== latest.current || href !== location.href) return;
      if (!isShown) return onClose();
      const message = hit.message_id ? await findMessage(hit.message_id) : null;
      if (hit.message_id && !message) throw new Error("这条消息已变更，请重新搜索。");
      // Behind an open dialog nothing can have the focus.
      flushSync(onClose);
      if (message) mark(message);
    } catch (error) {
      setStatus((error as Error).message || "会话已变更，请重新搜索。");
    }
    setOpening(false);
  }

  const { text = "", items = [], next = null } = found ?? {};
  return (
    <Dialog title="会话搜索" className="l-search" onClose={onClose}>
      <div className="dlg-body">
        <form onSubmit={submit}>
          <label htmlFor="session-search">搜索当前作品的会话标题和消息</label>
          <input
            ref={field}
            id="session-search"
            type="search"
            required
            maxLength={128}
            autoComplete="off"
            placeholder="输入人物、情节或会话名称"
            // The browser would only empty the field.
            onKeyDown={event => {
              if (event.key !== "Escape" || event.nativeEvent.isComposing) return;
              event.preventDefault();
              onClose();
            }}
          />
          <button type="submit" className="wr-btn">
            搜索
          </button>
        </form>
        <p role="status">{status}</p>
        <ol className="l-found" translate="no" aria-busy={isSearching}>
          {items.map((hit, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: hits are only ever added
            <li key={index}>
              <button type="button" onClick={() => void open(hit)}>
                <b>{hit.kind === "title" ? <Marked text={hit.name} term={text} /> : hit.name}</b>
                <small>{kinds[hit.kind]}</small>
                {hit.kind !== "title" && (
                  <span className={hit.kind === "query" ? "own" : undefined}>
                    <Marked text={hit.excerpt} term={text} />
                  </span>
                )}
              </button>
            </li>
          ))}
        </ol>
        {next !== null && (
          <button
            type="button"
            className="wr-btn text"
            disabled={isSearching}
            onClick={() => void search(text, items, next)}
          >
            显示更多结果
          </button>
        )}
      </div>
    </Dialog>
  );
}

function Marked({ text, term }: { text: string; term: string }) {
  const start = text.toLowerCase().indexOf(term.toLowerCase());
  if (start < 0) return text;
  const end = start + term.length;
  return (
    <Fragment>
      {text.slice(0, start)}
      <mark>{text.slice(start, end)}</mark>
      {text.slice(end)}
    </Fragment>
  );
}

/** The mark stays until another search leads elsewhere. */
function mark(message: HTMLElement): void {
  for (const before of document.querySelectorAll("[data-session-match]")) before.removeAttribute("data-session-match");
  message.setAttribute("data-session-match", "");
  goToMessage(message);
}

/** Ctrl+Shift+F presses the page's button for the search, unless a dialog is open. */
export function useSearchKey(): void {
  useEffect(() => {
    const listen = (event: KeyboardEvent) => {
      if (!(event.ctrlKey || event.metaKey) || !event.shiftKey || event.key.toLowerCase() !== "f") return;
      const button = document.querySelector<HTMLElement>("[data-find-session]");
      if (!button || document.querySelector("dialog[open]")) return;
      event.preventDefault();
      button.click();
    };
    addEventListener("keydown", listen);
    return () => removeEventListener("keydown", listen);
  }, []);
}
