import { type MouseEvent, useRef } from "react";
import { flushSync } from "react-dom";
import type { WorkflowStep } from "../../contract/site-config";
import { rowKey } from "../../kit/row-keys";
import { Button, TextButton } from "../controls/pieces";
import { useEditor, useWork } from "./editor-context";
import { Sheet } from "./fields";
import { addRow, changeRow, removeRow } from "./list-rows";
import { PartModelOptions } from "./model-options";
import { setConfigField } from "./work-editor";

/** Steps that are taken one after another for each reply. */
export function WorkflowTab() {
  const editor = useEditor();
  const steps = useWork(({ config }) => config.workflow);
  const ownModel = useWork(({ config }) => config.model_name ?? "");
  const setSteps = (steps: WorkflowStep[]) => setConfigField(editor, "workflow", steps);
  const list = useRef<HTMLDivElement>(null);

  /** Takes a step to another place. Whoever works by keyboard goes on with it, or the next press would bring it back. */
  function move(step: WorkflowStep, to: number, { currentTarget: button, detail }: MouseEvent): void {
    flushSync(() => setSteps(steps.filter(one => one !== step).toSpliced(to, 0, step)));
    if (detail > 0) return;
    const row = list.current?.querySelectorAll("section")[to];
    const further = row?.querySelector<HTMLElement>(`[aria-label=${button.getAttribute("aria-label")}]:not(:disabled)`);
    (further ?? row?.querySelector("input"))?.focus();
  }

  return (
    <div ref={list} className="st-fields">
      <div className="st-bookhead">
        <h2>工作流（{steps.length} 步）</h2>
        <Button
          className="small"
          onClick={() => setSteps([...steps, { name: `步骤${steps.length + 1}`, prompt: "", model: ownModel }])}
        >
          ＋ 添加步骤
        </Button>
      </div>
      <p className="l-muted st-terms">
        工作流按顺序执行：每一步的输出自动传递给下一步，最后一步的输出作为最终回复流式展示给用户。至少 2
        步才会启用工作流模式；留空则回退到普通提示词模式。每步可独立选择模型，中间步骤按实际消耗计费。
      </p>
      {steps.map((step, index) => (
        <Step
          key={rowKey(step)}
          step={step}
          index={index}
          isLast={index === steps.length - 1}
          onChange={fields => changeRow(editor, "workflow", step, fields)}
          onMove={(by, event) => move(step, index + by, event)}
          onRemove={() => void removeRow(editor, "workflow", step)}
        />
      ))}
      {steps.length === 0 && <p className="empty">尚未配置工作流步骤</p>}
    </div>
  );
}

interface StepParts {
  step: WorkflowStep;
  index: number;
  isLast: boolean;
  onChange(fields: WorkflowStep): void;
  onMove(by: 1 | -1, event: MouseEvent): void;
  onRemove(): void;
}

function Step({ step, index, isLast, onChange, onMove, onRemove }: StepParts) {
  const isFirst = index === 0;
  const tag = isFirst ? "开始" : isLast ? "结束（流式输出）" : `中间步骤 ${index}`;
  return (
    <section className="st-field" aria-label={tag}>
      <div className="st-label">
        <span className="st-no">{tag}</span>
        {!isFirst && <small>↓ 上一步输出作为本步输入</small>}
      </div>
      <div className="st-headword">
        <input
          placeholder="步骤名称"
          aria-label="步骤名称"
          translate="no"
          value={step.name ?? ""}
          onChange={event => onChange({ name: event.target.value })}
        />
        <select aria-label="模型" value={step.model ?? ""} onChange={event => onChange({ model: event.target.value })}>
          <PartModelOptions chosen={step.model} />
        </select>
        <TextButton aria-label="上移" disabled={isFirst} onClick={event => onMove(-1, event)}>
          ↑
        </TextButton>
        <TextButton aria-label="下移" disabled={isLast} onClick={event => onMove(1, event)}>
          ↓
        </TextButton>
        <TextButton onClick={onRemove}>删除</TextButton>
      </div>
      <label className="ui-field">
        <span>
          步骤提示词（{isFirst ? "输入为用户原始消息" : "输入为上一步输出"}，可用 <code>{"{{input}}"}</code>{" "}
          引用原始用户消息
          {!isFirst && <PreviousOutput />}）
        </span>
        <Sheet
          rows={4}
          placeholder="例如：请先提炼用户消息的核心诉求…"
          value={step.prompt ?? ""}
          onChange={prompt => onChange({ prompt })}
        />
      </label>
    </section>
  );
}

const PreviousOutput = () => (
  <>
    ，<code>{"{{prev}}"}</code> 引用上一步输出
  </>
);

/** What the model is told in every conversation. */
export function KnowledgeTab() {
  const editor = useEditor();
  const rows = useWork(({ config }) => config.knowledge_base);
  return (
    <div className="st-fields">
      <div className="st-bookhead">
        <h2>知识库（{rows.length} 条）</h2>
        <Button
          className="small"
          onClick={() => addRow(editor, "knowledge_base", { name: "", content: "", always: true })}
        >
          ＋ 添加资料
        </Button>
      </div>
      <p className="l-muted st-terms">
        知识库是角色知晓的长期背景资料（如世界观设定、角色履历、专有名词），会在每次对话中随提示词注入模型上下文。与「世界书」的区别：世界书命中关键词的条目会在当回合再次强调，知识库常驻注入（信息更稳定）。
      </p>
      {rows.map((row, index) => (
        <section key={rowKey(row)} className="st-field">
          <div className="st-label">
            <span className="st-no">No.{index + 1}</span>
          </div>
          <div className="st-headword">
            <input
              placeholder="资料名称（如：角色履历）"
              aria-label="资料名称"
              translate="no"
              value={row.name ?? ""}
              onChange={event => changeRow(editor, "knowledge_base", row, { name: event.target.value })}
            />
            <TextButton onClick={() => void removeRow(editor, "knowledge_base", row)}>删除</TextButton>
          </div>
          <Sheet
            kind="book"
            rows={4}
            placeholder="资料内容…"
            aria-label="资料内容"
            value={row.content ?? ""}
            onChange={content => changeRow(editor, "knowledge_base", row, { content })}
          />
        </section>
      ))}
      {rows.length === 0 && <p className="empty">尚未添加知识库资料</p>}
    </div>
  );
}
