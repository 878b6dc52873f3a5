import { type ReactNode, useEffect, useRef } from "react";
import { LONGEST_WISH } from "../../contract/studio";
import { Button } from "../controls/pieces";
import { useWork } from "./editor-context";

interface Props {
  text: string;
  onText(text: string): void;
  placeholder: string;
  isBusy: boolean;
  onSend(): void;
  /** What the button says. */
  children: ReactNode;
}

/** Where an author speaks to the assistant. */
export function TalkInput({ text, onText, placeholder, isBusy, onSend, children }: Props) {
  const isTooLong = text.trim().length > LONGEST_WISH;
  const canSend = !isBusy && !isTooLong && !!text.trim();
  const field = useRef<HTMLTextAreaElement>(null);
  const steps = useWork(({ replaced }) => replaced.length);
  // A conversation begins with the author, who goes on behind what they had written last.
  // biome-ignore lint/correctness/useExhaustiveDependencies: they also go on when a proposal is taken or given back
  useEffect(() => {
    field.current?.focus();
    field.current?.setSelectionRange(field.current.value.length, field.current.value.length);
  }, [steps]);
  const send = () => {
    // The button rests until they have written something else.
    field.current?.focus();
    onSend();
  };
  return (
    <div className="st-say">
      <textarea
        ref={field}
        aria-label="消息"
        placeholder={placeholder}
        translate="no"
        value={text}
        onChange={event => onText(event.target.value)}
        onKeyDown={event => {
          if (event.key !== "Enter" || event.shiftKey) return;
          event.preventDefault();
          if (canSend) send();
        }}
      />
      <footer>
        {isTooLong && (
          <span className="ui-error" role="alert">
            一次最多 {LONGEST_WISH} 字，请删减后发送。
          </span>
        )}
        <Button className="small" disabled={!canSend} onClick={send}>
          {children}
        </Button>
      </footer>
    </div>
  );
}
