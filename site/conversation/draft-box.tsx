import { type KeyboardEvent, useEffect, useState } from "react";
import { writeInto } from "../../kit/field-steps";
import { Button, Form } from "../controls/pieces";
import { usePart } from "../controls/store";
import { useAction } from "../controls/use-action";
import { beginConversation } from "./conversations";
import { joined, type Play, setDraft } from "./play-state";
import { sendTurn, stopPlayReply } from "./play-turns";

const FIELD = "l-draft";

/** Whether somebody is in the middle of their next words. */
export function isInDraft(): boolean {
  const field = document.activeElement as HTMLTextAreaElement | null;
  return field?.id === FIELD && !!field.value;
}

export const focusDraft = (): void => document.getElementById(FIELD)?.focus({ preventScroll: true });

/** Adds what a press has brought, on a line of its own. Its writer goes on behind that, or takes it back. */
export function goOnWith({ state }: Play, text: string): void {
  const field = document.querySelector<HTMLTextAreaElement>(`#${FIELD}`);
  if (field) writeInto(field, joined(state.draft, text));
  focusDraft();
}

/** Whoever comes back goes on behind what they had begun. */
const goBehind = (field: HTMLTextAreaElement | null): void =>
  field?.setSelectionRange(field.value.length, field.value.length);

/** When what had the focus is gone: to the draft, unless the reader has gone elsewhere. */
export const giveFocusBack = (): void => void requestAnimationFrame(offerDraft);

/** On a screen that is touched, the keyboard would come up over what was said. */
function offerDraft(): void {
  if (document.activeElement === document.body && matchMedia("(pointer: fine)").matches) focusDraft();
}

/**
 * After a press that needs no more words, such as a choice: whoever works by keyboard goes on in the draft, and others in the
 * story. A keyboard on the screen would cover that; only those who chat keep it.
 */
export function readOn({ place }: Play): void {
  const isOnScreen = document.body.classList.contains("l-keyboard");
  const pressed = document.activeElement as HTMLElement | null;
  const hasKeys = matchMedia("(pointer: fine)").matches || pressed?.matches(":focus-visible");
  if (isOnScreen ? place.isCharacter : hasKeys) focusDraft();
  else if (pressed?.id === FIELD) pressed.blur();
  // With the pressed button the focus would go to the one beside it.
  else document.querySelector<HTMLElement>(".chat-body")?.focus({ preventScroll: true });
}

/** The sheet on which the player writes. It stays writable while a reply comes in. */
export function DraftBox({ play }: { play: Play }) {
  const draft = usePart(play, state => state.draft);
  const openId = usePart(play, state => state.openId);
  const work = usePart(play, state => state.work);
  const isWriting = !!work && work !== "stopping";
  const isOpen = usePart(play, state => state.opening.state === "ready");
  const isOpening = usePart(play, state => state.opening.state === "loading");
  /** The last conversation was deleted, or the service knows it no more. What was typed goes into the next one. */
  const isClosed = usePart(play, state => state.opening.state === "none" && !!state.config);
  const beginning = useAction(() => beginConversation(play));
  /** The field while a word is being composed, which any other text in it would cut off. */
  const [composed, setComposed] = useState("");
  // What has come above that waits unseen for the end of the word.
  const shown = composed && draft.endsWith(`\n${composed}`) ? composed : draft;
  useEffect(() => {
    if (isOpen) offerDraft();
  }, [isOpen]);
  return (
    <Form
      className="wr-draft"
      onSend={() => {
        void sendTurn(play);
        // The button rests now.
        readOn(play);
      }}
      // A double click also presses the button that rests by then, which takes the focus from the draft.
      onPointerUp={giveFocusBack}
    >
      {isWriting && <div className="ui-tide" />}
      <textarea
        id={FIELD}
        data-text-of={openId}
        ref={goBehind}
        rows={2}
        aria-label="输入消息"
        placeholder="输入消息…（Shift+回车换行）"
        disabled={!isOpen && !isOpening}
        value={shown}
        onChange={({ target, nativeEvent }) => {
          setComposed((nativeEvent as InputEvent).isComposing ? target.value : "");
          setDraft(play, draft.slice(0, draft.length - shown.length) + target.value);
        }}
        onCompositionEnd={() => setComposed("")}
        onKeyDown={event => {
          if (event.key === "PageUp" || event.key === "PageDown") turnPage(event);
          if (event.key !== "Enter" || event.shiftKey) return;
          event.preventDefault();
          void sendTurn(play);
          if (play.state.work) readOn(play);
        }}
      />
      <div className="ui-actions">
        {isWriting && (
          <Button
            onClick={() => {
              stopPlayReply(play);
              readOn(play);
            }}
          >
            停止
          </Button>
        )}
        {isClosed ? (
          <Button className="primary" disabled={beginning.isBusy} onClick={() => void beginning.run()}>
            新对话
          </Button>
        ) : (
          <Button type="submit" className="primary" disabled={!!work || !isOpen || !draft.trim()}>
            {isWriting ? "生成中…" : "发送"}
          </Button>
        )}
      </div>
    </Form>
  );
}

/** The story can be read from here too. */
function turnPage(event: KeyboardEvent): void {
  event.preventDefault();
  const story = document.querySelector(".chat-body");
  story?.scrollBy({ top: (event.key === "PageUp" ? -0.85 : 0.85) * story.clientHeight });
}
