import { expect, test } from "vitest";
import { publicSiteConfig, siteConfigErrors } from "./site-config-schema";

const wrongText = "创作文本超过长度限制或格式错误。";
const wrongNumber = "创作数值或开关设置无效。";
const wrongLists = "建议、预设对话、世界书分类或屏蔽词列表格式有误。";
const wrongParams = "模型生成参数应为数值。";
const wrongRange = "请检查记忆轮数或目标分数范围。";
const wrongRow = (list: string) => `创作配置 ${list} 包含无效条目。`;
const png = `data:image/png;base64,${"A".repeat(400_000)}`;

const cases: [name: string, config: unknown, errors: string[]][] = [
  ["absent", undefined, []],
  ["a list", [], ["网站创作配置格式有误。"]],
  ["an embedded picture", { bg_image: png, cg_images: [{ name: "灯塔", image: png }] }, []],
  ["a picture where sound belongs", { bgm_url: png }, [wrongText]],
  ["a picture that isn't base64", { bg_image: `${png}!` }, [wrongText]],
  ["a long prompt", { pre_prompt: "长".repeat(350_001) }, [wrongText]],
  ["a switch as text", { bgm_autoplay: "true" }, [wrongNumber]],
  ["many categories", { world_categories: Array(2000).fill("海"), banned_words: Array(251).fill("海") }, [wrongLists]],
  ["a row member without a value", { world_book: [{ probability: null }] }, [wrongRow("world_book")]],
  ["too many keywords", { world_book: [{ keywords: Array(300).fill("海") }] }, [wrongRow("world_book")]],
  [
    "rows that are no records",
    { workflow: ["a"], knowledge_base: {} },
    [wrongRow("knowledge_base"), wrongRow("workflow")],
  ],
  ["a parameter as text", { completion_params: { temperature: 1, seed: "7" } }, [wrongParams]],
  ["both ranges", { memory_limit: 0, goal_score: 100_001 }, [wrongRange, wrongRange]],
  ["half a turn", { memory_limit: 12.5 }, [wrongRange]],
];
for (const [name, config, errors] of cases)
  test(`limits: ${name}`, () => expect(siteConfigErrors(config)).toEqual(errors));

test("only an author's own settings travel with a book", () => {
  const config = {
    connection: { baseUrl: "https://example.com", key: "secret" },
    completion_params: { seed: "7", temperature: 0.8, apiKey: "secret" },
    workflow: [{ prompt: "续写", connection: "secret" }, "a"],
    pre_chat_form: [{ id: "name", condition: { field: "mode", equals: { key: "secret" }, other: 1 } }],
    pre_prompt: "讲故事",
  };
  const kept = publicSiteConfig(config);
  expect(kept).toEqual({
    pre_prompt: "讲故事",
    workflow: [{ prompt: "续写" }, {}],
    pre_chat_form: [{ id: "name", condition: { field: "mode" } }],
    completion_params: { temperature: 0.8 },
  });
  expect(Object.keys(kept)).toEqual(["pre_prompt", "workflow", "pre_chat_form", "completion_params"]);
});
