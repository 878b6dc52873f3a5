import { Fragment, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { LONGEST_SEARCH, type SearchAnswer, type SearchHit } from "../../contract/play";
import { Dialog } from "../controls/dialog";
import { Button, Form, TextButton } from "../controls/pieces";
import { useAction } from "../controls/use-action";
import { useLoaded } from "../controls/use-loaded";
import { findMessage, goToMessage } from "../conversation/find-message";
import { listen } from "../requests/listen";
import "./session-search.css";

interface Props {
  find(text: string, offset: number): Promise<SearchAnswer>;
  /** Shows the hit's conversation, with its message on the page. False when the reader stays where they are. */
  select(hit: SearchHit): Promise<boolean>;
  onClose(): void;
}

const kinds = { title: "会话标题", query: "玩家输入", answer: "作品回复" } as const;

interface Found {
  items: SearchHit[];
  next: number | null;
}

const keyOf = ({ conversation_id, message_id }: SearchHit): string => `${conversation_id} ${message_id}`;

/** Looks for a place in all conversations with the world, and goes there. */
export function SessionSearch({ find, select, onClose }: Props) {
  /** Each search has a number of its own, and so has each further page of it that is asked for. */
  const [{ text, search, page }, setSearch] = useState({ text: "", search: 0, page: 0 });
  const found = useLoaded<Found>(
    async before => {
      const { items, next } = await find(text, before?.next ?? 0);
      const known = new Map(before?.items.map(hit => [keyOf(hit), hit]));
      // A reply that has come meanwhile pushes the last of them onto the next page.
      for (const hit of items) known.set(keyOf(hit), hit);
      return { items: [...known.values()], next };
    },
    search || null,
    { part: page, isReadOnce: true },
  );
  const { items, next } = found.value ?? { items: [], next: null };
  const field = useRef<HTMLInputElement>(null);

  function submit(): void {
    const text = field.current?.value.trim().replace(/\s+/g, " ");
    if (text) {
      opening.clear();
      setSearch({ text, search: search + 1, page: 0 });
    } else field.current?.focus();
  }

  const opening = useAction(async (hit: SearchHit) => {
    const { href } = location;
    const isShown = await select(hit);
    if (!field.current || href !== location.href) return;
    if (!isShown) return onClose();
    const message = hit.message_id ? await findMessage(hit.message_id) : null;
    if (hit.message_id && !message) throw new Error("这条消息已变更，请重新搜索。");
    // Behind an open dialog nothing can have the focus.
    flushSync(onClose);
    if (message) mark(message);
  });

  function describe(): string {
    if (opening.isBusy) return "正在打开会话…";
    if (found.isLoading) return "正在搜索…";
    if (opening.failure || found.failure) return opening.failure || found.failure;
    if (!found.value) return "输入关键词，按 Enter 搜索。";
    return items.length > 0 ? `已显示 ${items.length} 条匹配` : "暂无搜索结果";
  }

  return (
    <Dialog title="会话搜索" className="l-search" onClose={onClose}>
      <div className="dlg-body">
        <Form onSend={submit}>
          <label htmlFor="session-search">搜索当前作品的会话标题和消息</label>
          <input
            ref={field}
            id="session-search"
            type="search"
            required
            maxLength={LONGEST_SEARCH}
            autoComplete="off"
            placeholder="输入人物、情节或会话名称"
            // The browser would only empty the field.
            onKeyDown={event => {
              if (event.key !== "Escape") return;
              event.preventDefault();
              onClose();
            }}
          />
          <Button type="submit">搜索</Button>
        </Form>
        <p role="status">{describe()}</p>
        <ol className="l-found" translate="no" aria-busy={found.isLoading}>
          {items.map(hit => (
            <li key={keyOf(hit)}>
              <button type="button" disabled={opening.isBusy} onClick={() => void opening.run(hit)}>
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
          <TextButton disabled={found.isLoading} onClick={() => setSearch({ text, search, page: page + 1 })}>
            显示更多结果
          </TextButton>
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
    const heed = (event: KeyboardEvent) => {
      if (!(event.ctrlKey || event.metaKey) || !event.shiftKey || event.key.toLowerCase() !== "f") return;
      const button = document.querySelector<HTMLElement>("[data-find-session]");
      if (!button || document.querySelector("dialog[open]")) return;
      event.preventDefault();
      button.click();
    };
    return listen({ keydown: heed });
  }, []);
}
