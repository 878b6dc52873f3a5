import { type ReactNode, useEffect, useEffectEvent, useRef } from "react";
import { ask } from "../controls/ask";
import { usePart } from "../controls/store";
import { useAction } from "../controls/use-action";
import { listen } from "../requests/listen";
import { deleteConversation, openConversation } from "./conversations";
import type { Play } from "./play-state";

interface PanelParts {
  label: string;
  /** In narrow windows it lies over the conversation. */
  isOpen: boolean;
  onClose(): void;
  children: ReactNode;
}

/** What stands beside a conversation: the others, and what they are about. */
export function SidePanel({ label, isOpen, onClose, children }: PanelParts) {
  const side = useRef<HTMLElement>(null);
  const close = useEffectEvent(onClose);
  useEffect(() => {
    if (!isOpen) return;
    const before = document.activeElement as HTMLElement | null;
    side.current?.querySelector("button")?.focus();
    const leave = listen({ change: () => close() }, matchMedia("(min-width: 769px)"));
    return () => {
      leave();
      before?.focus();
    };
  }, [isOpen]);
  return (
    <aside
      ref={side}
      className={`ordinary-conversations${isOpen ? " open" : ""}`}
      aria-label={label}
      onKeyDown={event => {
        if (isOpen && event.key === "Escape") onClose();
      }}
    >
      {children}
    </aside>
  );
}

interface ListParts {
  play: Play;
  /** Asked before a conversation is deleted. */
  question: string;
  /** What else one takes along, in a sentence behind the question. */
  findLoss?(id: string): Promise<string>;
  /** What the button that deletes one shows. */
  sign: string;
  /** Whether it is known that there are no others. */
  isComplete?: boolean;
  onClose(): void;
}

export function ConversationList({ play, question, findLoss, sign, isComplete = true, onClose }: ListParts) {
  const conversations = usePart(play, state => state.conversations);
  const openId = usePart(play, state => state.openId);

  const remove = useAction(async (id: string) => {
    const loss = (await findLoss?.(id)) ?? "";
    if (!(await ask(question + loss, "删除会话"))) return;
    await deleteConversation(play, id);
    // In narrow windows this lies over the words that say why it failed.
    if (play.state.alert) onClose();
  });

  return (
    <ul className="l-sessions">
      {conversations.map(({ id, name }) => (
        <li key={id}>
          <button
            type="button"
            className="wr-session"
            aria-pressed={id === openId}
            onClick={() => {
              onClose();
              void openConversation(play, id);
            }}
          >
            <b translate="no" title={name}>
              {name}
            </b>
          </button>
          <button
            type="button"
            className="l-drop"
            title="删除该会话"
            aria-label={`删除${name}`}
            onClick={() => void remove.run(id)}
          >
            {sign}
          </button>
        </li>
      ))}
      {conversations.length === 0 && isComplete && <li className="l-muted">暂无会话</li>}
    </ul>
  );
}
