import { useRef, useState } from "react";
import { Button, Form, TextButton } from "../controls/pieces";
import { change } from "../controls/store";
import { useEditor, useWork } from "./editor-context";
import { loreGroups, UNSORTED } from "./lore";
import { changeLoreGroup, type FolderOperation } from "./lore-folders";
import { type EditorState, setConfig } from "./work-editor";

interface Props {
  /** The folder that is shown; empty for all. */
  folder: string;
  onSelect(folder: string): void;
}

const answers: Record<FolderOperation, string> = { new: "创建分类", rename: "保存名称", remove: "确认移除" };

/** Chooses a folder of the world book, and makes, renames and removes them. */
export function LoreFolderTools({ folder, onSelect }: Props) {
  const editor = useEditor();
  const config = useWork(state => state.config);
  const { operation, name = "" } = useWork(state => state.lore.naming) ?? {};
  const setNaming = (naming?: EditorState["lore"]["naming"]) =>
    change(editor, { lore: { ...editor.state.lore, naming } });
  const [error, setError] = useState("");
  const choice = useRef<HTMLSelectElement>(null);

  function begin(operation: FolderOperation): void {
    setNaming({ operation, name: operation === "rename" ? folder : "" });
    setError("");
  }

  /** The buttons that begin one have gone meanwhile, and others stand there. */
  function end(): void {
    setNaming();
    choice.current?.focus();
  }

  function run(): void {
    if (!operation) return;
    try {
      setConfig(editor, changeLoreGroup(config, operation, folder, name));
      onSelect(operation === "remove" ? UNSORTED : name.trim());
      end();
    } catch (error) {
      setError(error instanceof Error ? error.message : "");
    }
  }

  return (
    <>
      <label>
        分类{" "}
        <select
          ref={choice}
          aria-label="按分类筛选"
          value={folder}
          onChange={event => {
            onSelect(event.target.value);
            setNaming();
          }}
        >
          <option value="">全部分类</option>
          {loreGroups(config).map(name => (
            <option key={name} translate="no">
              {name}
            </option>
          ))}
        </select>
      </label>
      {!operation && (
        <>
          <TextButton onClick={() => begin("new")}>新建分类</TextButton>
          {folder && folder !== UNSORTED && (
            <>
              <TextButton onClick={() => begin("rename")}>改名</TextButton>
              <TextButton onClick={() => begin("remove")}>移除分类</TextButton>
            </>
          )}
        </>
      )}
      {operation && (
        <Form className="st-row" onSend={run} onKeyDown={event => event.key === "Escape" && end()}>
          {operation === "remove" ? (
            <span>
              移除「<span translate="no">{folder}</span>」后，其中的条目将归入默认分类。
            </span>
          ) : (
            <input
              aria-label="分类名称"
              placeholder="分类名称"
              maxLength={160}
              translate="no"
              // biome-ignore lint/a11y/noAutofocus: the author has just asked for it
              autoFocus
              value={name}
              onChange={event => setNaming({ operation, name: event.target.value })}
            />
          )}
          <Button type="submit" className="small" autoFocus={operation === "remove"}>
            {answers[operation]}
          </Button>
          <TextButton onClick={end}>取消</TextButton>
          {error && (
            <span className="ui-error" role="alert">
              {error}
            </span>
          )}
        </Form>
      )}
    </>
  );
}
