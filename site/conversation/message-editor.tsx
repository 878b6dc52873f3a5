import { useEffect } from "react";
import { Button, Form, TextButton } from "../controls/pieces";
import { change, usePart } from "../controls/store";
import { useUnsaved } from "../controls/unsaved";
import { giveFocusBack, isInDraft } from "./draft-box";
import { noteEditing } from "./kept-edit";
import { MessageText } from "./message-text";
import { isChanged, saveEdit, stopEditing } from "./play-edits";
import type { Play } from "./play-state";

interface EditorParts {
  play: Play;
  rows: number;
  saveLabel: string;
}

/** A sheet in place of the message that is being rewritten. */
export function MessageEditor({ play, rows, saveLabel }: EditorParts) {
  const editing = usePart(play, state => state.editing);
  const texts = usePart(play, state => state.texts);
  useEffect(() => giveFocusBack, []);
  useEffect(() => noteEditing(play), [play]);
  useUnsaved(!!editing && isChanged(editing));
  if (!editing) return null;
  const { kind, text, before, isOthers, isSaving } = editing;
  // A new reply that is on its way is given up first. The words stay.
  const stop = () => (isSaving ? play.saving?.stop.abort() : void stopEditing(play));
  return (
    <>
      {isOthers && <MessageText text={before} texts={texts} />}
      <Form onSend={() => saveEdit(play)}>
        <textarea
          className="l-writing"
          rows={rows}
          aria-label={kind === "query" ? "修改行动" : "修改回复"}
          ref={beginWriting}
          readOnly={isSaving}
          value={text}
          onChange={event => change(play, { editing: { ...editing, text: event.target.value } })}
          onKeyDown={event => {
            if (event.key === "Escape") {
              // The question that this may raise would be closed by the same press.
              event.preventDefault();
              stop();
            }
            if (event.key === "Enter" && (event.ctrlKey || event.metaKey)) event.currentTarget.form?.requestSubmit();
          }}
        />
        {isSaving && <div className="ui-tide" />}
        <div className="ui-actions">
          <Button type="submit" className="small" disabled={isSaving}>
            {saveLabel}
          </Button>
          <TextButton onClick={stop}>取消</TextButton>
        </div>
      </Form>
    </>
  );
}

/** One that a page has left opens by itself, perhaps while somebody writes on. */
function beginWriting(field: HTMLTextAreaElement | null): void {
  if (isInDraft()) return;
  field?.focus({ preventScroll: true });
  field?.setSelectionRange(field.value.length, field.value.length);
}
