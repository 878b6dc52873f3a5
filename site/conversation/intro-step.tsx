import { useEffect, useId, useRef, useState } from "react";
import { textOf } from "../../contract/loose-values";
import type { PlayConfig } from "../../contract/play";
import type { FormField } from "../../contract/site-config";
import { ask } from "../controls/ask";
import { copy, succeeds } from "../controls/copy";
import { Button, TextButton } from "../controls/pieces";
import { change, usePart } from "../controls/store";
import { recall } from "../requests/page-memory";
import { OwnFrame } from "../texts/own-frame";
import { buildFormFrame } from "../texts/pre-chat-document";
import { giveFocusBack, readOn } from "./draft-box";
import {
  fieldLook,
  formText,
  missingFields,
  randomValues,
  readFormMessage,
  sheetFields,
  sheetText,
} from "./intro-form";
import { sheetKey } from "./play-place";
import { endIntro, fillIn, nothingTold, type Play, putBeforeDraft, sameView } from "./play-state";

interface IntroParts {
  play: Play;
  config: PlayConfig;
}

/** Before the first turn readers say who they are: in the author's own form, or on a sheet. */
export const IntroStep = ({ play, config }: IntroParts) =>
  config.form_html ? <AuthorForm play={play} config={config} /> : <CharacterSheet play={play} />;

function skip(play: Play): void {
  endIntro(play);
  giveFocusBack();
}

const MEASURED_ABOVE = 24;
/** For a document that may never have come. */
const ANSWER_MS = 400;
/** For one in which somebody may have written: on a busy machine it answers late, and an author's script can hold it up. */
const LONGEST_ANSWER_MS = 10_000;

function AuthorForm({ play, config }: IntroParts) {
  const { form_html, form_css, form_js } = config;
  const frame = useRef<HTMLIFrameElement>(null);
  const [html] = useState(() => buildFormFrame(form_html, form_css, form_js));
  const [height, setHeight] = useState(640);
  const answer = useRef((_values: Record<string, unknown>) => {});
  const hasCome = useRef(false);
  const isWritten = useRef(false);

  function receive(data: unknown): void {
    const message = readFormMessage(data);
    hasCome.current ||= !!message;
    if (message?.type === "lxy-form-height") setHeight(message.height);
    if (message?.type === "lxy-form-values") answer.current(message.data);
    // A form can answer a press of its button twice: by its own script, and as forms do.
    if (play.state.introDone) return;
    if (message?.type === "lxy-form-written") {
      isWritten.current = true;
      fillIn(play, message.data);
    }
    if (message?.type !== "lxy-form") return;
    const text = formText(message.data);
    change(play, { ...nothingTold, values: message.data });
    putBeforeDraft(play, text);
    endIntro(play);
    readOn(play);
  }

  async function pass(): Promise<void> {
    if (isWritten.current) {
      if (!(await ask("跳过后，表单里填写的内容就没有了。", "跳过"))) return;
      fillIn(play, {});
    }
    skip(play);
  }

  function bringBack(): void {
    const data = JSON.parse(recall(sheetKey(play.place, play.state.openId)) ?? "{}");
    frame.current?.contentWindow?.postMessage({ type: "lxy-form-fill", data }, "*");
  }

  useEffect(() => {
    /** What has been entered so far. A form that doesn't answer has entered nothing. */
    play.collectPreChatForm = () =>
      new Promise(resolve => {
        answer.current = resolve;
        setTimeout(resolve, hasCome.current ? LONGEST_ANSWER_MS : ANSWER_MS, {});
        frame.current?.contentWindow?.postMessage({ type: "lxy-form-collect" }, "*");
      });
    return () => {
      play.collectPreChatForm = undefined;
    };
  }, [play]);

  return (
    <section className="l-brought" style={{ "--form-height": `${height + MEASURED_ABOVE}px` } as React.CSSProperties}>
      <OwnFrame html={html} title="对话前设置" frame={frame} onMessage={receive} onLoad={bringBack} />
      <TextButton onClick={() => void pass()}>跳过</TextButton>
    </section>
  );
}

/** How long the button says that it has worked, and how long the sheet then takes to go. */
const SAID_MS = 720;

function CharacterSheet({ play }: { play: Play }) {
  const fields = usePart(play, state => state.fields);
  const values = usePart(play, state => state.values);
  const [done, setDone] = useState("");

  async function copyCharacterSheet(): Promise<void> {
    const missing = missingFields(fields, values);
    if (missing.length) {
      change(play, { ...nothingTold, alert: `请先填写：${missing.join("、")}` });
      return;
    }
    const holds = sameView(play);
    const text = sheetText(fields, values);
    const isCopied = await succeeds(copy(text));
    setDone(isCopied ? "已复制 ✓" : "已填入 ✓");
    putBeforeDraft(play, text);
    change(play, { ...nothingTold, info: `已${isCopied ? "复制并" : ""}填入下方输入框，点击「发送」即可开始游戏` });
    setTimeout(() => {
      if (!holds()) return;
      endIntro(play);
      readOn(play);
    }, SAID_MS);
  }

  function randomCharacterSheet(): void {
    fillIn(play, { ...values, ...randomValues(fields, values) });
    change(play, { ...nothingTold, info: "🎲 已为你生成一份角色设定，可继续自由修改" });
  }

  return (
    <section className="ui-paper l-sheet">
      <header>
        <h2>
          <span aria-hidden="true">✨</span>角色创世 · 填写你的角色信息
        </h2>
        <TextButton onClick={() => skip(play)}>暂不设置 →</TextButton>
      </header>
      <p>一笔一画，勾勒你在故事中的模样</p>
      <div className="l-identity">
        {sheetFields(fields).map((field, position) => (
          <PreChatField
            key={field.key}
            field={field}
            position={position}
            value={textOf(values[field.key ?? ""])}
            onChange={value => fillIn(play, { ...values, [field.key ?? ""]: value })}
          />
        ))}
      </div>
      <footer>
        <TextButton data-steps="" onClick={randomCharacterSheet}>
          🎲 随机生成
        </TextButton>
        <Button className="primary" disabled={!!done} onClick={() => void copyCharacterSheet()}>
          <span aria-hidden="true">{done ? "✓" : "📋"}</span>
          {done || "一键复制 — 填入输入框"}
        </Button>
      </footer>
    </section>
  );
}

interface FieldParts {
  field: FormField;
  position: number;
  value: string;
  onChange(value: string): void;
}

function PreChatField({ field, position, value, onChange }: FieldParts) {
  const { sign, label, hint } = fieldLook(field, position);
  const id = useId();
  return (
    <label htmlFor={id}>
      <span className="l-sign" aria-hidden="true">
        {sign}
      </span>
      <span>
        {label}
        {field.required && <small>必填</small>}
      </span>
      <span className="l-line">
        <i aria-hidden="true">{sign}</i>
        {field.type === "select" ? (
          <select id={id} value={value} onChange={event => onChange(event.target.value)}>
            <option value="">请选择</option>
            {field.options?.map(option => (
              <option key={option} value={option}>
                {option}
              </option>
            ))}
          </select>
        ) : (
          <input
            id={id}
            value={value}
            placeholder={field.placeholder || hint}
            onChange={event => onChange(event.target.value)}
          />
        )}
      </span>
    </label>
  );
}
