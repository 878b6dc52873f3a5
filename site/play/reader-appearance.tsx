import { useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { longestCommand, type ReaderCommand } from "../../contract/reader-settings";
import { ask } from "../controls/ask";
import { Button, Form, TextButton, Tick } from "../controls/pieces";
import { useEdits } from "../controls/use-edits";
import type { ReaderPreferences } from "./reader-settings";
import "./reader-appearance.css";

interface Props {
  reader: ReaderPreferences;
}

/** How the book's pictures and bubbles are shown, and whether the tools stand under the story. */
export function VisualSettings({ reader }: Props) {
  const { value, error, change } = reader;
  const tick = (name: "background" | "customBubbles" | "toolbar", label: string) => (
    <Tick isOn={value[name]} onChange={isOn => change({ [name]: isOn })}>
      {label}
    </Tick>
  );
  return (
    <fieldset>
      <legend>背景图设置</legend>
      {error && <p role="alert">{error}</p>}
      {tick("background", "显示作品背景图")}
      {tick("customBubbles", "自定义气泡透明度")}
      <label className="l-range">
        <span>气泡不透明度</span>
        <input
          type="range"
          min="0"
          max="100"
          value={value.opacity}
          aria-valuetext={`${value.opacity}%`}
          disabled={!value.customBubbles}
          onChange={event => change({ opacity: event.target.valueAsNumber })}
        />
        <output>{value.opacity}%</output>
      </label>
      {tick("toolbar", "显示游玩工具栏")}
    </fieldset>
  );
}

type Editor = { state: "idle" } | { state: "editing"; command?: ReaderCommand } | { state: "removing"; id: string };

/** The reader's own commands for this book. */
export function CommandSettings({ reader: { value, change }, book }: Props & { book: string }) {
  const [editor, setEditor] = useState<Editor>({ state: "idle" });
  const newButton = useRef<HTMLButtonElement>(null);

  function rest(): void {
    flushSync(() => setEditor({ state: "idle" }));
    newButton.current?.focus();
  }

  function save(command: ReaderCommand): void {
    change({ put: command });
    rest();
  }

  return (
    <fieldset className="l-mine">
      <legend>我的快捷指令</legend>
      <p className="s-note">仅在本机这部作品中使用。点击工具栏中的指令，会将内容填入输入框。</p>
      <ul>
        {value.commands.map(command => {
          const { id, name } = command;
          return (
            <li key={id}>
              <b translate="no">{name}</b>
              {editor.state === "removing" && editor.id === id ? (
                <div className="ui-actions">
                  <Button
                    className="small danger"
                    aria-label={`确认删除${name}`}
                    onClick={() => {
                      change({ remove: id });
                      rest();
                    }}
                  >
                    确认删除
                  </Button>
                  <TextButton onClick={() => setEditor({ state: "idle" })}>取消</TextButton>
                </div>
              ) : (
                <div className="ui-actions">
                  <TextButton aria-label={`编辑${name}`} onClick={() => setEditor({ state: "editing", command })}>
                    编辑
                  </TextButton>
                  <TextButton aria-label={`删除${name}`} onClick={() => setEditor({ state: "removing", id })}>
                    删除
                  </TextButton>
                </div>
              )}
            </li>
          );
        })}
      </ul>
      {editor.state === "editing" ? (
        <CommandForm
          key={editor.command?.id}
          keptAs={`command ${book} ${editor.command?.id ?? ""}`}
          command={editor.command}
          others={value.commands.filter(({ id }) => id !== editor.command?.id)}
          onSave={save}
          onCancel={rest}
        />
      ) : (
        <TextButton ref={newButton} onClick={() => setEditor({ state: "editing" })}>
          新建快捷指令
        </TextButton>
      )}
    </fieldset>
  );
}

interface FormProps {
  /** Absent for a new one. */
  command?: ReaderCommand;
  /** What is written waits under this name while the settings are closed. */
  keptAs: string;
  others: ReaderCommand[];
  onSave(command: ReaderCommand): void;
  onCancel(): void;
}

function CommandForm({ command, keptAs, others, onSave, onCancel }: FormProps) {
  const { fields, isChanged, edit, drop } = useEdits({ name: command?.name ?? "", text: command?.text ?? "" }, keptAs);
  const [failure, setFailure] = useState("");
  const nameField = useRef<HTMLInputElement>(null);
  useEffect(() => nameField.current?.focus(), []);

  function submit(): void {
    const name = fields.name.trim();
    const text = fields.text.trim();
    if (!name || !text) setFailure("请填写指令名称和内容。");
    else if (others.some(other => other.name === name)) setFailure("这部作品已有同名指令。");
    else {
      drop(fields);
      onSave({ id: command?.id ?? crypto.randomUUID(), name, text });
    }
  }

  async function cancel(): Promise<void> {
    if (isChanged && !(await ask("这条指令还没有保存。", "舍弃修改"))) return;
    drop(fields);
    onCancel();
  }

  return (
    <Form
      onSend={submit}
      onKeyDown={event => {
        if (event.key !== "Escape") return;
        // The dialog around the form stays open.
        event.preventDefault();
        event.stopPropagation();
        void cancel();
      }}
    >
      <label className="ui-field">
        指令名称
        <input
          ref={nameField}
          maxLength={longestCommand.name}
          required
          value={fields.name}
          translate="no"
          onChange={({ target }) => edit({ name: target.value })}
        />
      </label>
      <label className="ui-field">
        指令内容
        <textarea
          className="l-writing"
          rows={3}
          maxLength={longestCommand.text}
          required
          value={fields.text}
          translate="no"
          onChange={({ target }) => edit({ text: target.value })}
        />
      </label>
      {failure && <p role="alert">{failure}</p>}
      <div className="ui-actions">
        <Button type="submit" className="primary">
          保存指令
        </Button>
        <TextButton onClick={() => void cancel()}>取消编辑</TextButton>
      </div>
    </Form>
  );
}
