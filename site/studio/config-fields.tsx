import type { ReactNode } from "react";
import { isSameTree } from "../../contract/clone-tree";
import { Tick } from "../controls/pieces";
import { change } from "../controls/store";
import type { TalkField } from "./assist";
import { useEditor, useWork } from "./editor-context";
import { Field, hasLeft, Sheet } from "./fields";
import { type LineList, setConfigField } from "./work-editor";

/** Fields of the editor that stand for one setting of the work. */

interface SheetParts {
  name: string;
  note?: string;
  assist?: TalkField;
  children?: ReactNode;
}

interface TextParts extends SheetParts {
  member: "ai_opening_statements" | "opening_statement" | "custom_css";
  kind?: "book" | "code";
  height: number;
  placeholder?: string;
}

export function ConfigText({ member, kind, height, placeholder, children, ...labels }: TextParts) {
  const editor = useEditor();
  const text = useWork(({ config }) => config[member] ?? "");
  return (
    <Field id={member} {...labels}>
      <Sheet
        id={member}
        kind={kind}
        rows={height}
        placeholder={placeholder}
        value={text}
        onChange={value => setConfigField(editor, member, value)}
      />
      {children}
    </Field>
  );
}

interface ListParts extends SheetParts {
  member: LineList;
  /** Gives what the lines of the text mean. */
  read(lines: string[]): string[];
}

/** A list, one text a line. What is typed stands as it was typed until the author goes on, empty lines too. */
export function ConfigList({ member, read, children, ...labels }: ListParts) {
  const editor = useEditor();
  const list = useWork(({ config }) => config[member]);
  const typed = useWork(state => state.typed[member]);
  const setTyped = (text?: string) => change(editor, { typed: { ...editor.state.typed, [member]: text } });
  const lines = typed?.split("\n") ?? [];
  // A model, a file or another window may have put others in their place.
  const isTyped = typed !== undefined && isSameTree(read(lines), list);
  // Lines that find no room stay in sight until their author has seen to them.
  const isOver = isTyped && written(lines).length > written(list).length;
  return (
    <Field id={member} {...labels}>
      <Sheet
        id={member}
        rows={3}
        value={isTyped ? typed : list.join("\n")}
        onChange={text => {
          setTyped(text);
          setConfigField(editor, member, read(text.split("\n")));
        }}
        onBlur={event => hasLeft(event) && !isOver && setTyped()}
      />
      {isOver && (
        <p className="ui-error" role="alert">
          这里最多 {list.length} 条，后面的不会保存。
        </p>
      )}
      {children}
    </Field>
  );
}

/** The lines that say something, without the blanks around them. */
export const written = (lines: string[]): string[] => lines.map(line => line.trim()).filter(Boolean);

interface TickParts {
  member: "suggest_after_answer" | "ai_summary_enabled" | "bgm_autoplay";
  children: ReactNode;
}

export function ConfigTick({ member, children }: TickParts) {
  const editor = useEditor();
  const isOn = useWork(({ config }) => !!config[member]);
  return (
    <Tick isOn={isOn} onChange={isOn => setConfigField(editor, member, isOn)}>
      {children}
    </Tick>
  );
}
