import { randomUUID } from "node:crypto";
import { type Fields, textOf } from "../../contract/loose-values";
import { normaliseBaseUrl } from "../../contract/model-address";
import type { ApiConfiguration, ModelHealth, ModelList } from "../../contract/online";
import { createModelGateway } from "../../desktop/models";
import { explainRefusal } from "../../desktop/refusals";
import { exchange, readJson, send, valueAt } from "../../desktop/service-call";
import { failureText } from "../../kit/failures";
import { configurationsOf, type ModelRecords, type StoredConfiguration } from "../libraries/models";
import { existing, type Table, type UserCall } from "../requests/call";
import { readOptional } from "../requests/fields";

/** Models that readers bring along. What is asked of one goes to the address that was typed, and nowhere else. */
export const ownModels: Table<ModelRecords> = {
  everybody: {
    "GET /user/byok": ({ site, user }) => {
      const items = configurationsOf(site, user).map(configurationView);
      return { items, configured: items.length > 0 };
    },
  },
  users: {
    "POST /user/byok": addConfiguration,
    "DELETE /user/byok": (call, fields) => {
      const removed = findConfiguration(call, fields);
      const { site, user } = call;
      site.configurations.set(
        user.id,
        configurationsOf(site, user).filter(one => one !== removed),
      );
    },
    "POST /user/byok/test": testModel,
    "POST /user/byok/models": async (call, fields): Promise<ModelList> => {
      const ids = await readModels(findConfiguration(call, fields));
      const classified: ModelList["classified"] = {};
      for (const id of ids) (classified[kindOf(id)] ??= []).push(id);
      const hint = ids.length === 0 ? "这个接口没有列出任何模型，请直接填写模型名。" : "";
      return { classified, total: ids.length, hint };
    },
  },
};

const configurationView = ({ api_key, ...configuration }: StoredConfiguration): ApiConfiguration => ({
  ...configuration,
  api_key_masked: masked(api_key),
});

/** A short one would be told by its ends. */
const masked = (key: string): string => (key.length < 12 ? key && "…" : `${key.slice(0, 3)}…${key.slice(-4)}`);

const kinds = ["text", "image", "tts"] as const;

function addConfiguration({ site, user }: UserCall<ModelRecords>, fields: Fields): void {
  const model = textOf(fields.model).trim();
  if (!model) throw new Error("请填写模型名称。");
  const configuration: StoredConfiguration = {
    id: randomUUID(),
    type: kinds.find(one => one === fields.type) ?? "text",
    name: readOptional(fields.name, 100) || "我的API",
    model,
    base_url: normaliseBaseUrl(textOf(fields.base_url).trim()),
    api_key: textOf(fields.api_key).trim(),
  };
  site.configurations.set(user.id, [...configurationsOf(site, user), configuration]);
}

const findConfiguration = ({ site, user }: UserCall<ModelRecords>, { id }: Fields): StoredConfiguration =>
  existing(configurationsOf(site, user).find(one => one.id === id));

const PATIENCE_MS = 30_000;

/** That a model doesn't answer is what the reader wanted to know, and no refusal. */
async function testModel(call: UserCall<ModelRecords>, fields: Fields): Promise<ModelHealth> {
  const own = findConfiguration(call, fields);
  const startedAt = performance.now();
  const hint = await (own.type === "text" ? hearModel(own) : findInList(own)).then(
    () => "",
    (error: unknown) => failureText(error),
  );
  return { health: hint ? "failed" : "ok", hint, ms: Math.round(performance.now() - startedAt) };
}

/** Waits for the first word. */
const hearModel = ({ id, name, model, base_url, api_key }: StoredConfiguration): Promise<void> =>
  exchange(
    PATIENCE_MS,
    signal =>
      new Promise<void>((heard, failed) => {
        const gateway = createModelGateway({
          settings: () => ({ connections: [{ id, name, model, baseUrl: base_url }] }),
          keyOf: async () => api_key,
        });
        signal.addEventListener("abort", gateway.stop, { once: true });
        const listener = { id: "test", tell: () => heard() };
        const messages = [{ role: "user", content: "你好" }];
        gateway.run(listener, { id: "test", connectionId: id, messages }).then(() => heard(), failed);
      }),
    undefined,
    "模型在半分钟内没有开始回答，可能还在载入，请稍后再试。",
  );

/** A picture or a sound would cost the reader something. */
async function findInList(own: StoredConfiguration): Promise<void> {
  const ids = await readModels(own);
  if (!ids.includes(own.model)) throw new Error(`接口可以访问，但它没有列出「${own.model}」，请检查模型名。`);
}

/** What a service lists. */
export async function readModels({
  base_url,
  api_key,
}: Pick<StoredConfiguration, "base_url" | "api_key">): Promise<string[]> {
  const headers = api_key ? { authorization: `Bearer ${api_key}` } : undefined;
  const answer = await exchange(PATIENCE_MS, async signal =>
    readJson(await send(`${base_url}/models`, { headers, signal }, explainRefusal)),
  );
  const entries = valueAt(answer, "data");
  if (!Array.isArray(entries)) throw new Error("这个接口没有给出模型列表，请直接填写模型名。");
  return entries.map(entry => textOf(valueAt(entry, "id"))).filter(Boolean);
}

/** Services list models by name alone. */
const signs: [kind: string, names: RegExp][] = [
  ["embedding", /embed|bge-|rerank|vector/i],
  ["tts", /tts|speech|voice|audio|whisper|asr|transcri/i],
  ["image", /image|dall-?e|flux|diffusion|cogview|seedream|kolors|wanx|t2i/i],
];

/** "text", unless its name tells otherwise. */
export const kindOf = (model: string): string => signs.find(([, names]) => names.test(model))?.[0] ?? "text";
