import { type ReactNode, useState } from "react";

interface Props {
  placeholder: string;
  isBusy: boolean;
  onSend(text: string): void;
  /** What the button says. */
  children: ReactNode;
}

/** Where an author speaks to the assistant. */
export function TalkInput({ placeholder, isBusy, onSend, children }: Props) {
  const [text, setText] = useState("");
  const canSend = !isBusy && !!text.trim();
  const send = () => {
    if (!canSend) return;
    setText("");
    onSend(text.trim());
  };
  return (
    <div className="st-say">
      <textarea
        aria-label="消息"
        placeholder={placeholder}
        translate="no"
        value={text}
        onChange={event => setText(event.target.value)}
        onKeyDown={event => {
          if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return;
          event.preventDefault();
          send();
        }}
      />
      <footer>
        <button type="button" className="l-btn small" disabled={!canSend} onClick={send}>
          {children}
        </button>
      </footer>
    </div>
  );
}
