import type { InspectedWork, ReviewEntry } from "../../contract/administration";
import { ArrivingText } from "../controls/arriving";
import { Dialog } from "../controls/dialog";
import { useLoaded } from "../controls/use-loaded";
import { Tag } from "./console-pieces";

interface InspectorParts {
  entry: ReviewEntry;
  inspect(): Promise<InspectedWork>;
  onClose(): void;
}

/** Everything that an author has written, to be read beside the queue. */
export function WorkInspector({ entry, inspect, onClose }: InspectorParts) {
  const work = useLoaded(inspect, entry.id, { isReadOnce: true });
  const { name, status } = work.value?.app ?? entry;
  return (
    <Dialog
      title={`👁 ${name || "作品"}`}
      tools={<Tag tone={status === "pending" ? "due" : "ok"}>{status}</Tag>}
      className="ad-inspector"
      closeLabel="✕"
      onClose={onClose}
    >
      <ArrivingText of={work}>
        {work =>
          sections.map(({ title, rows }) => (
            <section key={title}>
              <h3>{title}</h3>
              <dl>
                {rows.map(([label, read]) => (
                  <div key={label}>
                    <dt>{label}</dt>
                    <dd translate="no">{shown(read(work))}</dd>
                  </div>
                ))}
              </dl>
            </section>
          ))
        }
      </ArrivingText>
    </Dialog>
  );
}

type Row = [label: string, read: (work: InspectedWork) => unknown];

function shown(value: unknown): string {
  if (value === null || value === undefined || value === "") return "—";
  return typeof value === "object" ? JSON.stringify(value) : String(value);
}

/** As it is decoded, else as it is stored. */
const either =
  (name: string) =>
  ({ parsed, config }: InspectedWork): unknown =>
    shown(parsed[name]) === "—" ? config[name] : parsed[name];

/** A list in its own way; what is none as it is stored. */
const list =
  (name: string, write: (items: unknown[]) => string) =>
  ({ parsed, config }: InspectedWork): unknown => {
    const items = parsed[name];
    return Array.isArray(items) ? write(items) : config[name];
  };

const count = (name: string, unit: string) => list(name, items => `${items.length}${unit}`);
const joined = (name: string) => list(name, items => items.join(" / "));
const yesOrNo = (value: unknown): string => (value ? "是" : "否");
const thereOrNot = (value: unknown): string => (value ? "有" : "无");

const sections: { title: string; rows: Row[] }[] = [
  {
    title: "📋 基本信息",
    rows: [
      ["状态", ({ app }) => app.status],
      ["作者", ({ author_name }) => author_name],
      ["受众", ({ app }) => app.audience],
      ["年龄评级", ({ app }) => app.age_rating],
      ["语言", ({ app }) => app.lang],
      ["简介", ({ app }) => app.summary],
      ["详细描述", ({ app }) => app.description],
      ["标签", ({ tags }) => tags.join("、")],
      ["游玩数", ({ app }) => app.play_count],
      ["点赞", ({ app }) => app.like_count],
      ["上榜", ({ app }) => yesOrNo(app.show_in_ranking !== 0)],
    ],
  },
  {
    title: "⚙ 角色与对话设定",
    rows: [
      ["模型提供商", ({ config }) => config.model_provider],
      ["默认模型", ({ config }) => config.model_name],
      ["开场白(前置文本)", either("pre_text")],
      ["结束语(后置文本)", either("post_text")],
      ["预置提示词", either("pre_prompt")],
      ["开场陈述", either("opening_statement")],
      ["AI 开场白", either("ai_opening_statements")],
      ["世界书(条)", count("world_book", " 条")],
      ["记忆类型", ({ config }) => config.memory_type],
      ["记忆轮数", ({ config }) => config.memory_limit],
      ["生成参数", either("completion_params")],
      ["推荐问题", joined("suggested_questions")],
      ["对话前表单", count("pre_chat_form", " 项")],
      ["高级创作工作流", count("workflow", " 步")],
      ["知识库(条)", count("knowledge_base", " 条")],
      ["屏蔽词", joined("banned_words")],
      ["快捷指令", count("quick_commands", " 条")],
      ["正则替换", list("regex_replaces", items => JSON.stringify(items))],
    ],
  },
  {
    title: "🎨 外观与媒体",
    rows: [
      ["背景图", ({ config }) => thereOrNot(config.bg_image)],
      ["背景音乐", ({ config }) => config.bgm_url],
      ["BGM 自动播放", ({ config }) => yesOrNo(config.bgm_autoplay)],
      ["角色头像", ({ config }) => thereOrNot(config.char_avatar)],
      ["角色语音", ({ config }) => config.char_voice_id],
      ["CG 图集", count("cg_images", " 张")],
      ["自定义 CSS", ({ parsed }) => thereOrNot(parsed.custom_css)],
      ["表单 CSS", ({ parsed }) => thereOrNot(parsed.form_css)],
      ["表单 HTML", ({ parsed }) => thereOrNot(parsed.form_html)],
      ["表单 JS", ({ parsed }) => thereOrNot(parsed.form_js)],
    ],
  },
];
