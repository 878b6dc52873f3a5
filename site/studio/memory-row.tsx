import { useEditor, useWork } from "./editor-context";
import { Field, NumberField } from "./fields";
import { ModelOptions } from "./model-options";
import { setConfigField } from "./work-editor";

/** How much of the story the model is sent, and which model tells it. */
export function MemoryRow() {
  const editor = useEditor();
  const turns = useWork(({ config }) => config.memory_limit);
  const type = useWork(({ config }) => config.memory_type);
  const model = useWork(({ config }) => config.model_name ?? "");
  const temperature = useWork(({ config }) => config.completion_params.temperature ?? 0.8);
  return (
    <Field>
      <div className="s-grid">
        <NumberField
          label="记忆轮数（最近 N 轮对话注入上下文）"
          min={1}
          max={20}
          value={turns}
          onChange={value => setConfigField(editor, "memory_limit", value ?? 0)}
        />
        <label className="ui-field">
          记忆模式
          <select value={type} onChange={event => setConfigField(editor, "memory_type", Number(event.target.value))}>
            <option value={1}>固定轮数</option>
            <option value={2}>精简记忆（缩短上下文）</option>
          </select>
        </label>
        <label className="ui-field">
          模型
          <select value={model} onChange={event => setConfigField(editor, "model_name", event.target.value)}>
            <ModelOptions chosen={model} />
          </select>
        </label>
        <NumberField
          label="温度（创作性）"
          min={0}
          max={2}
          step={0.1}
          value={temperature}
          onChange={value =>
            setConfigField(editor, "completion_params", {
              ...editor.state.config.completion_params,
              temperature: value ?? 0,
            })
          }
        />
      </div>
    </Field>
  );
}
