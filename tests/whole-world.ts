import type { WorkConfig } from "../contract/site-config";
import type { WorkChange } from "../contract/studio";
import { picture, sound } from "../stand-in/model-answers";

const image = (name: string) => `data:image/png;base64,${picture(name).toString("base64")}`;

const everywhere = {
  trigger_scope: "all",
  match_mode: "or",
  impact_scope: ["prompt"],
  priority: 5,
  scan_depth: 3,
  insert_sort: 2,
  use_regex: false,
};

/** A work in which everything is set that an author can set in the studio, as its page sends it. */
export function wholeWorld(): WorkChange & { config: WorkConfig } {
  return {
    name: "潮汐簿",
    summary: "一卷记一个月的潮。",
    description: "写给夜里听海的人。\n\n第二段。",
    cover: "data:video/webm;base64,GkXfo59ChoEBQveBAULygQRC84EIQoKEd2VibQ==",
    lang: "繁體中文",
    audience: "女性向",
    collection: "海的三部曲",
    is_anonymous: 1,
    disable_css_mod: 1,
    mod_permission: 1,
    tip_goal: 300,
    tag_ids: ["tag-奇幻世界", "tag-互动小说"],
    config: {
      source_age_rating: 16,
      goal_score: 60,
      model_name: "deepseek-chat",
      pre_prompt: "你是{{name}}的旧友。只写潮水、手和纸，不解释，不替玩家作决定，每次推进一小步。",
      pre_text: "（先听一听潮声）",
      post_text: "（最后留一个钩子）",
      pre_prompt_sort: 2,
      pre_text_sort: 1,
      post_text_sort: 3,
      memory_limit: 9,
      memory_type: 2,
      preset_type: 2,
      completion_params: {
        temperature: 0.7,
        top_p: 0.9,
        max_tokens: 900,
        context: 9000,
        frequency_penalty: 0.1,
        presence_penalty: 0.2,
        top_k: 40,
        seed: 7,
        thinking_budget: 128,
      },
      world_categories: ["地理", "人物"],
      world_book: [
        { name: "白礁", content: "白礁在退潮时露出来。", keywords: ["白礁", "礁石"], category: "地理", ...everywhere },
        { name: "总是", content: "{{name}}怕黑。", keywords: [], always: true, impact_scope: ["pre"] },
        { name: "钟声", content: "钟一响，人就散。", keys: "钟,铃", trigger_scope: "ai", impact_scope: ["post"] },
      ],
      knowledge_base: [
        { name: "潮汐表", content: "初三大潮。", always: true },
        { name: "闻舟", content: "摆渡人。", always: false },
      ],
      workflow: [
        { name: "想一想", prompt: "先想想{{input}}意味着什么。", model: "deepseek-chat", enabled: true },
        { name: "停用的", prompt: "不该运行。", enabled: false },
        { name: "写出来", prompt: "依据{{prev}}写下去，{{name}}在场。", enabled: true },
      ],
      opening_statement: "第一页是空的，{{name}}。((灯影一晃))",
      ai_opening_statements: "潮来了。\n潮走了。",
      suggested_questions: ["翻开第一页", "去白礁"],
      suggest_after_answer: true,
      ai_summary_enabled: true,
      preset_chats: ["我推开门。", "我先看潮位。"],
      banned_words: ["跳过"],
      quick_commands: [{ command: "看海", content: "我停下来，看了很久的海。" }],
      regex_replaces: [
        { name: "旁白", pattern: "\\(\\((.+?)\\)\\)", replacement: "〔$1〕", target: "ai", display_only: true },
        { name: "我", pattern: "俺+", replacement: "我", target: "user", flags: "i", enabled: true },
        { name: "答", pattern: "潮(?=声)", replacement: "海潮", target: "ai" },
        { name: "停用", pattern: "灯", replacement: "烛", target: "all", enabled: false },
      ],
      pre_chat_form: [
        {
          id: "f1",
          key: "name",
          label: "姓名",
          type: "text",
          default: "阿汐",
          placeholder: "怎么称呼",
          required: true,
        },
        { id: "f2", key: "trade", label: "行当", type: "select", options: ["邮差", "水手"], default: "水手" },
        { id: "f3", key: "age", label: "年岁", type: "number", min: 8, max: 99, step: 1, default: 20 },
        {
          id: "f4",
          key: "boat",
          label: "船名",
          type: "text",
          css: "color:#bcd6d2",
          condition: { field: "trade", equals: "水手" },
        },
        { id: "f5", key: "note", label: "说明", type: "html", html: "<p>请如实填写</p>", content: "请如实填写" },
      ],
      form_html: '<form><input name="name"><input name="trade"><button>登记</button></form>',
      form_css: "form { color: #e3b873 }",
      form_js: "document.querySelector('form').dataset.ready = '1'",
      custom_css: ".msg.bot .bubble { color: #bcd6d2 }",
      bg_image: image("海"),
      bg_mobile: image("滩"),
      bgm_url: `data:audio/wav;base64,${sound("潮").toString("base64")}`,
      bgm_autoplay: true,
      cg_images: [
        { name: "白礁", image: image("礁"), keywords: ["白礁"], match_mode: "or", region: "chat" },
        { name: "灯塔", image: image("塔"), keywords: ["灯", "塔"], match_mode: "and", region: "bg" },
      ],
      char_avatar: image("人"),
      char_voice_id: "zh-CN-Xiaoxiao",
    },
  };
}
