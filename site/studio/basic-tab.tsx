import { useState } from "react";
import { Link } from "react-router";
import type { StudioConfig } from "../../contract/studio";
import { Tick } from "../controls/pieces";
import { change } from "../controls/store";
import { useHost } from "../requests/host";
import { isVideoUrl, uploadMedia } from "../requests/uploads";
import { AiAssistCard } from "./assist-card";
import { CardFields } from "./card-fields";
import { useEditor, useWork } from "./editor-context";
import { Field, hasLeft, Sheet, SmallNumber } from "./fields";
import { ImageLibraryButton } from "./image-library";
import { AddressInput, RemoveMedium, UploadButton, WebNote } from "./medium-field";
import { GIVEN_NAME, workAudiences, workLanguages } from "./studio-choices";
import { setAppField, setConfigField } from "./work-editor";
import type { MediumPlace } from "./work-media";
import { WorkPicture } from "./work-picture";

/** Who the work is, and the texts that frame every turn. */
export function BasicTab() {
  const editor = useEditor();
  const app = useWork(state => state.app);
  const isAutosaving = useWork(state => state.isAutosaving);
  const { application } = useHost();
  return (
    <>
      <AiAssistCard />
      <div className="st-fields">
        {!!app.char_card && <CardFields />}
        <Name />
        <Field>
          <div className="st-pair">
            <Choice label="语言（必选）" name="lang" choices={workLanguages} />
            <Choice label="作品面向群体（必选）" name="audience" choices={workAudiences} />
          </div>
          <Tick isOn={isAutosaving} onChange={isAutosaving => change(editor, { isAutosaving })}>
            自动保存（开启后每 3 分钟会自动保存一次）
          </Tick>
          {!application && (
            <p className="l-muted">
              请关注 <Link to="/forum">论坛教程教学区</Link> 与更多创作者们交流学习～
            </p>
          )}
        </Field>
        <Cover />
        <Tags />
        <Field id="description" name="详细介绍" note="（支持 HTML 与自定义样式，脚本会被过滤）" assist="description">
          <Sheet
            id="description"
            kind="book"
            rows={6}
            placeholder={example}
            value={app.description}
            onChange={text => setAppField(editor, "description", text)}
          />
          <div className="st-marks">
            <span>{app.description.length} 字</span>
          </div>
        </Field>
        <Field id="summary" name="简介" note="（选填，一句话）" assist="summary">
          <Sheet
            id="summary"
            kind="book"
            rows={1}
            placeholder="给你的作品写一句简介（选填，不影响AI回复）"
            value={app.summary}
            onChange={text => setAppField(editor, "summary", text)}
          />
        </Field>
        <FramingText
          member="pre_text"
          name="前置词"
          note="（系统自动拼接在用户输入之前，可作为「用户」触发世界书）"
          height={3}
          placeholder="示例：严格遵循回复示例，正文回复限制在200字以内"
        />
        <FramingText
          member="post_text"
          name="后置词"
          note="（系统自动拼接在用户输入之后）"
          height={3}
          placeholder="示例：使用优化小说文风，不突兀强调设定，深度扮演角色，通过细节展示人设"
        />
        <FramingText
          member="pre_prompt"
          name="提示词"
          note={app.requires_prompt ? "（主提示词，用来实现世界观和设定，至少 20 字）" : "（用于世界观和设定）"}
          height={8}
          placeholder={"示例：\n-我的世界观内容是\n-我的玩法是\n-我的角色设定是\n-我的回复示例（ui，美化，状态栏等）是"}
        >
          <p className="l-muted">
            提示词要求：左对齐、格式统一；禁止 <code>{"<script>"}</code>、<code>{"<iframe>"}</code>{" "}
            等可执行标签；代码块请写在 <code>{"<Reply Example>"}</code> 标签内；内容必须健康合法。
          </p>
        </FramingText>
      </div>
    </>
  );
}

/** A save without a name keeps the one before. Who has just emptied the field, to write another, isn't given that back there. */
function Name() {
  const editor = useEditor();
  const name = useWork(({ app }) => app.name);
  const [isEmptied, setEmptied] = useState(false);
  return (
    <Field id="work-name" name="作品名称" assist="name">
      <input
        id="work-name"
        className="st-sheet st-title"
        placeholder="给你的作品起个名字（必填，不影响AI回复）"
        translate="no"
        value={isEmptied ? "" : name}
        // The name that it was given is no beginning of its own.
        onFocus={({ target }) => GIVEN_NAME.test(target.value) && target.select()}
        onChange={({ target }) => {
          setEmptied(!target.value);
          setAppField(editor, "name", target.value);
        }}
        onBlur={event => hasLeft(event) && setEmptied(false)}
      />
    </Field>
  );
}

const example = `示例：
<div class="custom-ui">
  <h2>欢迎</h2>
  <p>这是一个简单的HTML和CSS示例</p>
</div>`;

function Choice({ label, name, choices }: { label: string; name: "lang" | "audience"; choices: string[] }) {
  const editor = useEditor();
  const value = useWork(({ app }) => app[name]);
  return (
    <label className="ui-field">
      {label}
      <select value={value} onChange={event => setAppField(editor, name, event.target.value)}>
        {[...new Set([...choices, value])].map(choice => (
          <option key={choice} translate="no">
            {choice}
          </option>
        ))}
      </select>
    </label>
  );
}

const coverPlace: MediumPlace = { name: "cover", read: ({ app }) => app.cover };

const MOST_COVER_BYTES = 3 * 1024 * 1024;

async function uploadCover(file: File): Promise<string> {
  if (file.size > MOST_COVER_BYTES) throw new Error("封面不能超过 3MB（图片/GIF/视频均限 3MB）");
  return uploadMedia(file);
}

function Cover() {
  const editor = useEditor();
  const cover = useWork(({ app }) => app.cover);
  const setCover = (address: string) => setAppField(editor, "cover", address);

  return (
    <Field name="封面图">
      <div className="st-cover">
        <WorkPicture address={cover} label="封面图" />
        <div>
          <label className="ui-field">
            或使用图片/视频 URL
            <AddressInput placeholder="https://…" value={cover} onChange={setCover} />
          </label>
          <WebNote address={cover} />
          <div className="st-row">
            <UploadButton
              place={coverPlace}
              accept="image/png,image/jpeg,image/webp,image/gif,video/mp4,video/webm"
              upload={uploadCover}
              onUploaded={address => {
                setCover(address);
                change(editor, { notice: isVideoUrl(address) ? "封面视频已上传（卡片上自动播放）" : "封面已上传" });
              }}
            >
              上传图片/GIF/视频（≤3MB）
            </UploadButton>
            <ImageLibraryButton target="cover" onPick={setCover}>
              🖼 图片仓库选图
            </ImageLibraryButton>
            {cover && <RemoveMedium onChange={setCover} />}
          </div>
        </div>
      </div>
    </Field>
  );
}

function Tags() {
  const editor = useEditor();
  const groups = useWork(state => state.tagGroups);
  const tags = useWork(({ app }) => app.tags);
  const chosen = new Set(tags.map(tag => tag.id));
  return (
    <Field name="管理标签">
      <div className="st-tags">
        {groups.map(group => (
          <div key={group.id}>
            {group.name}：
            <div>
              {group.children.map(tag => (
                <button
                  key={tag.id}
                  type="button"
                  aria-pressed={chosen.has(tag.id)}
                  onClick={() =>
                    setAppField(
                      editor,
                      "tags",
                      chosen.has(tag.id) ? tags.filter(one => one.id !== tag.id) : [...tags, tag],
                    )
                  }
                >
                  {tag.name}
                </button>
              ))}
            </div>
          </div>
        ))}
      </div>
    </Field>
  );
}

interface FramingParts {
  member: "pre_text" | "post_text" | "pre_prompt";
  name: string;
  note: string;
  height: number;
  placeholder: string;
  children?: React.ReactNode;
}

/** A text that goes to the model with every turn. */
function FramingText({ member, name, note, height, placeholder, children }: FramingParts) {
  const editor = useEditor();
  const text = useWork(({ config }) => config[member] ?? "");
  const order: keyof StudioConfig = `${member}_sort`;
  const place = useWork(({ config }) => config[order] as number | undefined);
  return (
    <Field id={member} name={name} note={note} assist={member}>
      <Sheet
        id={member}
        rows={height}
        placeholder={placeholder}
        value={text}
        onChange={value => setConfigField(editor, member, value)}
      />
      <div className="st-marks">
        <SmallNumber label="插入顺序" value={place} onChange={value => setConfigField(editor, order, value)} />
        <span>{text.length} 字</span>
      </div>
      {children}
    </Field>
  );
}
