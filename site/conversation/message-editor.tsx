import { useEffect } from "react";
import { change, usePart } from "../controls/store";
import { giveFocusBack } from "./draft-box";
import { MessageText } from "./message-text";
import { saveEdit } from "./play-edits";
import type { PlaySession } from "./play-session";

interface EditorParts {
  session: PlaySession;
  rows: number;
  saveLabel: string;
}

/** A sheet in place of the message that is being rewritten. */
export function MessageEditor({ session, rows, saveLabel }: EditorParts) {
  const editing = usePart(session, state => state.editing);
  const texts = usePart(session, state => state.texts);
  const isChanged = !!editing && (editing.isOthers || editing.text !== editing.before);
  useEffect(() => giveFocusBack, []);
  useEffect(() => {
    if (!isChanged) return;
    // The host asks before it closes a window that objects.
    const object = (event: Event) => event.preventDefault();
    addEventListener("beforeunload", object);
    return () => removeEventListener("beforeunload", object);
  }, [isChanged]);
  if (!editing) return null;
  const { kind, text, before, isOthers, isSaving } = editing;
  const stop = () => change(session, { editing: null });
  return (
    <>
      {isOthers && <MessageText text={before} texts={texts} />}
      <form
        className="l-rewriting"
        onSubmit={event => {
          event.preventDefault();
          void saveEdit(session);
        }}
      >
        <textarea
          className="l-writing"
          rows={rows}
          aria-label={kind === "query" ? "修改行动" : "修改回复"}
          ref={beginWriting}
          readOnly={isSaving}
          value={text}
          onChange={event => change(session, { editing: { ...editing, text: event.target.value } })}
          onKeyDown={event => {
            if (event.nativeEvent.isComposing) return;
            if (event.key === "Escape" && !isSaving) stop();
            if (event.key === "Enter" && (event.ctrlKey || event.metaKey)) event.currentTarget.form?.requestSubmit();
          }}
        />
        {isSaving && <div className="ui-tide" />}
        <div className="ui-actions">
          <button type="submit" className="wr-btn small" disabled={isSaving}>
            {saveLabel}
          </button>
          <button type="button" className="wr-btn text" disabled={isSaving} onClick={stop}>
            取消
          </button>
        </div>
      </form>
    </>
  );
}

function beginWriting(field: HTMLTextAreaElement | null): void {
  field?.focus({ preventScroll: true });
  field?.setSelectionRange(field.value.length, field.value.length);
}
