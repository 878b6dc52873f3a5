import type { CompletionParams, QuickCommand } from "../../contract/site-config";
import { rowKey } from "../../kit/row-keys";
import { MOST_TEXTS } from "../../story/site-config-schema";
import { copy } from "../controls/copy";
import { Outcome } from "../controls/outcome";
import { Button, TextButton, Tick } from "../controls/pieces";
import { useAction } from "../controls/use-action";
import { useHost } from "../requests/host";
import { ConfigList, ConfigText, ConfigTick, written } from "./config-fields";
import { useEditor, useWork } from "./editor-context";
import { Field, NumberField, NumberInput, Sheet } from "./fields";
import { addRow, changeRow, removeRow } from "./list-rows";
import { modPermissionLevels } from "./studio-choices";
import { replaceWords, setAppField, setConfigField } from "./work-editor";

/** What readers can do for the work, and where they find it. Only a site has readers. */
function Readers() {
  const editor = useEditor();
  const goal = useWork(({ app }) => app.tip_goal);
  const path = useWork(({ app }) => (app.char_card && app.status === "published" ? "/xiyu?character=" : "/play/"));
  const { application } = useHost();
  const copying = useAction(async (address: string) => {
    await copy(address);
    return "已复制作品链接";
  });
  if (application) return null;
  const address = `${location.origin}${path}${encodeURIComponent(editor.id)}`;
  return (
    <>
      <Field id="tip-goal" name="打赏目标积分" note="（0 表示不显示目标进度）">
        <NumberInput
          id="tip-goal"
          className="st-short"
          min={0}
          step={100}
          value={goal}
          onChange={value => setAppField(editor, "tip_goal", Math.max(0, value ?? 0))}
        />
      </Field>
      <Field id="work-link" name="作品链接" note="（未发布作品仅作者可访问）">
        <div className="st-link">
          <input id="work-link" readOnly dir="ltr" value={address} onFocus={({ target }) => target.select()} />
          <Button onClick={() => void copying.run(address)}>复制</Button>
          <Outcome of={copying} />
        </div>
      </Field>
    </>
  );
}

/** What players may add to the work and say in it, and how much of it is remembered. */
export function PlayRules() {
  const editor = useEditor();
  const turns = useWork(({ config }) => config.memory_limit);
  return (
    <>
      <Permissions />
      <Readers />
      <ConfigList
        member="banned_words"
        name="屏蔽词"
        note="（用户输入包含其中任一词语将无法回复，一行一个）"
        read={lines => written(lines).slice(0, MOST_TEXTS)}
      />
      <Field id="default-memory" name="默认记忆长度">
        <NumberInput
          id="default-memory"
          className="st-short"
          min={1}
          max={20}
          value={turns}
          onChange={value => setConfigField(editor, "memory_limit", value ?? 0)}
        />
      </Field>
    </>
  );
}

function Permissions() {
  const editor = useEditor();
  const level = useWork(({ app }) => app.mod_permission ?? 3);
  const refusesStyles = useWork(({ app }) => !!app.disable_css_mod);
  const isAnonymous = useWork(({ app }) => !!app.is_anonymous);
  return (
    <Field name="Mod 权限设置" note="（此作品允许使用的 Mod 权限级别）">
      <div>
        {modPermissionLevels.map((label, value) => (
          <label key={label} className="ui-tick">
            <input
              type="radio"
              name="mod-permission"
              checked={value === level}
              onChange={() => setAppField(editor, "mod_permission", value)}
            />
            {label}
          </label>
        ))}
        <Tick isOn={refusesStyles} onChange={isOn => setAppField(editor, "disable_css_mod", isOn ? 1 : 0)}>
          禁用含内置 CSS 的 Mod（开启后用户无法启用带 CSS 的 Mod）
        </Tick>
        <Tick isOn={isAnonymous} onChange={isOn => setAppField(editor, "is_anonymous", isOn ? 1 : 0)}>
          匿名（隐藏作品作者用户名）
        </Tick>
      </div>
    </Field>
  );
}

type Param = [key: keyof CompletionParams & string, label: string, min: number, max: number, step: number];

const params: Param[] = [
  ["temperature", "温度（0-2）", 0, 2, 0.1],
  ["top_p", "Top_P（0-1）", 0, 1, 0.01],
  ["top_k", "Top K（部分国内供应商支持）", 0, 100, 1],
  ["max_tokens", "最大回复长度", 1, 32_000, 1],
  ["presence_penalty", "存在惩罚（-2~2）", -2, 2, 0.1],
  ["frequency_penalty", "频率惩罚（-2~2）", -2, 2, 0.1],
  ["context", "上下文长度", 1024, 128_000, 512],
  ["thinking_budget", "思考预算（预留，兼容思考模型）", 0, 100_000, 1000],
];

/** What is left open follows the model's own settings. */
export function GenerationParams() {
  const editor = useEditor();
  const values = useWork(({ config }) => config.completion_params);

  function set(key: string, value: number | undefined): void {
    const { [key]: _, ...others } = editor.state.config.completion_params;
    setConfigField(editor, "completion_params", value === undefined ? others : { ...others, [key]: value });
  }

  return (
    <Field
      name="生成参数"
      tools={
        <TextButton
          onClick={() => replaceWords(editor, { app: {}, config: { completion_params: {} } }, "参数已恢复默认。")}
        >
          恢复默认
        </TextButton>
      }
    >
      <div className="s-grid">
        {params.map(([key, label, min, max, step]) => {
          const value = values[key] as number | undefined;
          return (
            <NumberField
              key={key}
              label={value === undefined ? label : `${label}：${value}`}
              placeholder="默认"
              min={min}
              max={max}
              step={step}
              value={value}
              onChange={value => set(key, value)}
            />
          );
        })}
      </div>
      <p className="l-muted">参数对 OpenAI 兼容模型生效。部分渠道的参数由上游服务固定。</p>
    </Field>
  );
}

const MOST_COMMANDS = 10;

export function QuickCommands() {
  const editor = useEditor();
  const commands = useWork(({ config }) => config.quick_commands);
  return (
    <Field name="快捷回复指令" note="（最多 10 个；用户输入指令即快速发送预设内容给 AI）">
      {commands.length > 0 && (
        <div className="st-commands">
          {commands.map(command => (
            <Command key={rowKey(command)} row={command} />
          ))}
        </div>
      )}
      <div className="st-row">
        <Button
          className="small"
          disabled={commands.length >= MOST_COMMANDS}
          onClick={() => addRow(editor, "quick_commands", { command: "", content: "" })}
        >
          添加指令（{commands.length}/{MOST_COMMANDS}）
        </Button>
      </div>
    </Field>
  );
}

function Command({ row }: { row: QuickCommand }) {
  const editor = useEditor();
  const { command = "", content = "" } = row;
  const set = (fields: QuickCommand) => changeRow(editor, "quick_commands", row, fields);
  return (
    <div>
      <input
        placeholder="指令（如 /设定）"
        aria-label="指令"
        translate="no"
        value={command}
        onChange={event => set({ command: event.target.value })}
      />
      <Sheet
        rows={1}
        placeholder="预设内容"
        aria-label="预设内容"
        value={content}
        onChange={content => set({ content })}
      />
      <TextButton aria-label="删除指令" onClick={() => void removeRow(editor, "quick_commands", row)}>
        ✕
      </TextButton>
    </div>
  );
}

/** How a conversation begins, and what players are offered to say. */
export function Openings() {
  const editor = useEditor();
  const { application } = useHost();
  const type = useWork(({ config }) => config.preset_type);
  return (
    <>
      <Field id="preset_type" name="选择对话方式">
        <select
          id="preset_type"
          value={type}
          onChange={event => setConfigField(editor, "preset_type", Number(event.target.value))}
        >
          <option value={1}>按钮选择（开场白按钮逐一展示）</option>
          <option value={2}>随机开场（点击随机选择一个预设对话开始）</option>
        </select>
      </Field>
      <ConfigList
        member="preset_chats"
        name="预设对话"
        note="（一行一个，作为新对话的快捷开场按钮）"
        read={lines => written(lines).slice(0, 10)}
      />
      <ConfigText
        member="ai_opening_statements"
        name="AI 开场白"
        note={`（新对话时角色自动发送的第一条消息，参与记忆${application ? "" : "，不消耗积分"}）`}
        kind="book"
        height={4}
        placeholder="示例：你好呀，我是元气学姐～今天想聊点什么？"
      >
        <p className="l-muted">每行一条，新对话随机选用其中一条。</p>
      </ConfigText>
      <ConfigText
        member="opening_statement"
        name="对话开场白"
        note="（新对话时显示的提示文字）"
        assist="opening"
        kind="book"
        height={3}
      />
      <ConfigList
        member="suggested_questions"
        name="下一步问题建议"
        note="（一行一个）"
        assist="suggested"
        read={lines => lines.filter(Boolean).slice(0, 5)}
      >
        <div>
          <ConfigTick member="suggest_after_answer">每次 AI 回复后自动显示「猜你想问」建议</ConfigTick>
          <ConfigTick member="ai_summary_enabled">
            聊天增强（AI 记忆总结，长对话更省{application ? "用量" : "积分"}）
          </ConfigTick>
        </div>
      </ConfigList>
    </>
  );
}
