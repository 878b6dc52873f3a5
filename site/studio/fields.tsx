import { type ComponentProps, type CSSProperties, type FocusEvent, type ReactNode, useId, useState } from "react";
import { TextButton } from "../controls/pieces";
import type { TalkField } from "./assist";
import { useEditor, useWork } from "./editor-context";
import { talkAbout } from "./work-editor";

interface FieldParts {
  name?: ReactNode;
  /** Of the control that the name belongs to. Absent for a group of them. */
  id?: string;
  note?: ReactNode;
  /** The field that a model can help with. */
  assist?: TalkField;
  /** Stands under the name. */
  tools?: ReactNode;
  className?: string;
  children?: ReactNode;
}

/** A row of the editor: what it is called in the margin, what is written in the column. */
export function Field({ name, id, note, assist, tools, className = "", children }: FieldParts) {
  const nameId = useId();
  // Without a control of its own the name belongs to all that stand beside it.
  const group = name && !id ? { role: "group", "aria-labelledby": nameId } : {};
  const label = (
    <>
      <b id={nameId}>{name}</b>
      {note && <small>{note}</small>}
    </>
  );
  return (
    <section className={`st-field ${className}`} {...group}>
      {name && (
        <div className="st-label">
          {id ? <label htmlFor={id}>{label}</label> : label}
          {assist && <AssistButton field={assist}>🤖 帮填</AssistButton>}
          {tools}
        </div>
      )}
      {children}
    </section>
  );
}

/** Stands beside each field while the author asks for help with single ones. */
export function AssistButton({ field, children }: { field: TalkField; children: ReactNode }) {
  const editor = useEditor();
  const mode = useWork(({ assist }) => assist.mode);
  const isBusy = useWork(({ assist }) => assist.isBusy);
  if (mode !== "one") return null;
  return (
    <TextButton disabled={isBusy} onClick={() => talkAbout(editor, field)}>
      {children}
    </TextButton>
  );
}

interface SheetParts extends Omit<ComponentProps<"textarea">, "onChange"> {
  /** Who reads it: players, or a machine. Otherwise it is set in the author's own hand. */
  kind?: "book" | "code";
  /** The sheet's height before anything is written on it. */
  rows: number;
  onChange?(text: string): void;
}

/** Paper that grows with what the author writes. */
export const Sheet = ({ kind, rows, onChange, ...attributes }: SheetParts) => (
  <textarea
    {...attributes}
    className={`st-sheet ${kind ?? ""}`}
    style={{ "--rows": rows } as CSSProperties}
    translate="no"
    spellCheck={kind === "code" ? false : undefined}
    onChange={event => onChange?.(event.target.value)}
  />
);

/** Whoever only looks into another window, such as for words to copy, is still in the field. */
export const hasLeft = ({ target }: FocusEvent): boolean => target !== document.activeElement;

interface NumberParts extends Omit<ComponentProps<"input">, "value" | "onChange"> {
  value: number | undefined;
  /** Nothing for an emptied box. */
  onChange(value: number | undefined): void;
}

/** What is typed stands as it was typed until the author goes on. */
export function NumberInput({ value, onChange, ...attributes }: NumberParts) {
  const [typed, setTyped] = useState<{ text: string; left?: number } | null>(null);
  // Where its author has been meanwhile, another number may have come in its place.
  const isTyped = typed && (!("left" in typed) || typed.left === value);
  return (
    <input
      {...attributes}
      type="number"
      value={isTyped ? typed.text : (value ?? "")}
      onChange={({ target }) => {
        setTyped({ text: target.value });
        // A sign too many doesn't empty it.
        if (!target.validity.badInput) onChange(target.value ? Number(target.value) : undefined);
      }}
      onBlur={event => setTyped(typed && (hasLeft(event) ? null : { ...typed, left: value }))}
    />
  );
}

export const NumberField = ({ label, ...parts }: NumberParts & { label: string }) => (
  <label className="ui-field">
    {label}
    <NumberInput {...parts} />
  </label>
);

/** A small number that belongs to a text. */
export const SmallNumber = ({ label, value = 0, onChange, ...attributes }: NumberParts & { label: string }) => (
  <label className="st-number">
    {label}
    <NumberInput {...attributes} value={value} onChange={value => onChange(value ?? 0)} />
  </label>
);
