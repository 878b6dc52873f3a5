import { useEffect, useLayoutEffect, useRef, useState } from "react";
import type { PreviewEvent, PreviewRequest } from "../../contract/studio";
import { copiesAddresses } from "../controls/copy-address";
import { Button } from "../controls/pieces";
import { change } from "../controls/store";
import { isAtEnd } from "../conversation/story-scroll";
import { useHost } from "../requests/host";
import { describeRequestError, streamPost } from "../requests/site-api";
import { showMessage } from "../texts/message";
import { useEditor, useWork } from "./editor-context";
import { NumberInput } from "./fields";
import { PartModelOptions } from "./model-options";
import { setWish, useWish } from "./wishes";
import { beginStep, ifOffered, tellFailure } from "./work-editor";

interface Param {
  key: string;
  label: string;
  min: number;
  max: number;
  step: number;
  value: number;
}

const params: Param[] = [
  { key: "temperature", label: "温度", min: 0, max: 2, step: 0.1, value: 1 },
  { key: "top_p", label: "Top_P", min: 0, max: 1, step: 0.01, value: 1 },
  { key: "top_k", label: "Top K", min: 0, max: 100, step: 1, value: 40 },
  { key: "presence_penalty", label: "存在惩罚", min: -2, max: 2, step: 0.1, value: 0 },
  { key: "frequency_penalty", label: "频率惩罚", min: -2, max: 2, step: 0.1, value: 0 },
  { key: "max_tokens", label: "最大回复长度", min: 1, max: 32_000, step: 1, value: 16_000 },
  { key: "context", label: "上下文长度", min: 1024, max: 128_000, step: 512, value: 128_000 },
  { key: "thinking_budget", label: "思考预算", min: 0, max: 100_000, step: 1000, value: 16_000 },
];

const debugParamDefaults: Record<string, number> = Object.fromEntries(params.map(({ key, value }) => [key, value]));

/** One turn on the saved draft, of which nothing is kept. */
export function DebugPreview() {
  const editor = useEditor();
  const { application } = useHost();
  const [message, wish] = useWish("trial");
  const chosen = useWork(({ preview }) => preview);
  const model = useWork(state => ifOffered(state, chosen.model));
  const values = { ...debugParamDefaults, ...chosen.params };
  const [output, setOutput] = useState("");
  /** What there is to say below the answer. */
  const [note, setNote] = useState("");
  const [running, setRunning] = useState<AbortController | null>(null);
  const answer = useRef<HTMLDivElement>(null);
  useEffect(() => () => running?.abort(), [running]);
  const text = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (!text.current || !answer.current) return;
    const isFollowed = isAtEnd(answer.current);
    showMessage(text.current, output, { isArriving: true });
    // Whoever reads what has come stays there.
    if (isFollowed) answer.current.scrollTo(0, answer.current.scrollHeight);
  }, [output]);

  const linkKeys = copiesAddresses(({ info = "", alert = "" }) => setNote(info || alert));

  async function runDebugPreview(): Promise<void> {
    if (!message.trim() || running) return;
    const controller = new AbortController();
    setRunning(controller);
    setOutput("");
    setNote("");
    beginStep(editor);
    let hasFailed = false;
    const show = (event: PreviewEvent) => {
      if (event.event === "text") setOutput(text => text + event.data.delta);
      else if (event.event === "error") {
        hasFailed = true;
        setOutput(text => `${text}\n⚠️ ${event.data.msg}`);
      } else if (event.event === "done") setNote(hasFailed ? "" : "✓ 生成完成");
    };
    const request: PreviewRequest = { test_message: message, params: values, ...(model && { model_name: model }) };
    try {
      await streamPost<PreviewEvent>(`/my/apps/${editor.id}/preview`, request, show, controller.signal);
    } catch (error) {
      if (!controller.signal.aborted) tellFailure(editor, new Error(describeRequestError(error)));
    }
    setRunning(null);
  }

  return (
    <section className="st-trial" aria-labelledby="trial-title">
      <div className="st-label">
        <h2 id="trial-title">调试与预览</h2>
        <p className="l-muted">{application ? "" : "不消耗积分、"}不写入会话（保存后调试效果最准）</p>
      </div>
      <div className="st-say">
        <textarea
          aria-label="测试消息"
          placeholder="输入测试消息，验证提示词与世界书效果"
          translate="no"
          value={message}
          onChange={event => setWish(wish, event.target.value)}
          onKeyDown={event => {
            if (event.key !== "Enter" || event.shiftKey) return;
            event.preventDefault();
            void runDebugPreview();
          }}
        />
        <footer>
          <select
            aria-label="模型"
            value={model}
            onChange={event => change(editor, { preview: { model: event.target.value, params: {} } })}
          >
            <PartModelOptions />
          </select>
          <Button className="small" disabled={!!running || !message.trim()} onClick={() => void runDebugPreview()}>
            {running ? "生成中…" : "调试"}
          </Button>
        </footer>
      </div>
      <details className="st-params">
        <summary>参数</summary>
        <div>
          {params.map(param => (
            <ParamControl
              key={param.key}
              param={param}
              value={values[param.key] ?? param.value}
              onChange={value =>
                change(editor, { preview: { ...chosen, params: { ...chosen.params, [param.key]: value } } })
              }
            />
          ))}
        </div>
        <p className="l-muted">
          温度：温度越高，生成的内容越随机。　top_p：控制模型生成文本时概率分布范围，越高，生成的内容越多样和创新。　存在惩罚：控制模型减少重复已经出现过的内容的程度，越高，模型越倾向于引入新话题。　频率惩罚：控制模型减少重复使用高频词或短语的程度，越高，模型生成的文本中重复的词语会更少。
          <br />
          注意：不是所有模型都支持上述参数，比如 Claude 不接受频率惩罚和存在惩罚，Grok 不接受最大回复长度，部分 DeepSeek
          模型不支持以上所有参数。更换模型后，参数会重置为默认值。
        </p>
      </details>
      {(output || running) && (
        <div ref={answer} className="st-answer wr-prose" translate="no" aria-busy={!!running} {...linkKeys}>
          {output ? <div ref={text} /> : <p className="l-muted">思考中…</p>}
        </div>
      )}
      {note && (
        <p className="st-done" role="status">
          {note}
        </p>
      )}
    </section>
  );
}

function ParamControl({ param, value, onChange }: { param: Param; value: number; onChange(value: number): void }) {
  const { label, min, max, step } = param;
  const bounds = { min, max, step, value };
  return (
    <label>
      {label}
      <NumberInput {...bounds} onChange={(typed = param.value) => onChange(typed)} />
      <input type="range" aria-label={label} {...bounds} onChange={event => onChange(Number(event.target.value))} />
      <small dir="ltr">
        min: {step < 1 ? min.toFixed(1) : min} max: {max}
      </small>
    </label>
  );
}
