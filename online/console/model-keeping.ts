import { randomUUID } from "node:crypto";
import type { FoundModel, KeptModel } from "../../contract/administration";
import { type Fields, isRecords, textOf } from "../../contract/loose-values";
import { normaliseBaseUrl } from "../../contract/model-address";
import { ServiceRefusal } from "../../service/service-request";
import { kindOf, readModels } from "../account/own-models";
import type { ModelRecords, ModelService, StoredModel } from "../libraries/models";
import { existing, type Table, type UserCall } from "../requests/call";
import { readWords } from "../requests/fields";

export interface ModelKeepingRecords extends ModelRecords {
  /** Where a model is asked that was added by its name alone. */
  modelService: ModelService;
  /** Services whose models an administrator has looked at, by the id of that look. */
  scans: Map<string, ModelService>;
}

/** The models that the site offers, and what they cost. */
export const modelKeeping: Table<ModelKeepingRecords> = {
  administrators: {
    "GET /admin/models": ({ site }) => ({ models: site.models.map(modelView) }),
    "POST /admin/models": ({ site }, fields) => {
      const model = readWords(fields.model, 100);
      if (isKnown(site, model)) throw new ServiceRefusal("这个模型已经在列表中。", 409);
      const label = textOf(fields.label).trim() || model;
      addModel(site, { model, label, price: readPrice(fields.price) }, site.modelService);
    },
    "PUT /admin/models": ({ site }, { id, price, is_recommend, is_enabled, is_stable }) => {
      const model = findModel(site, id);
      const flags = Object.entries({ is_recommend, is_enabled, is_stable }).flatMap(([name, value]) =>
        value === undefined ? [] : [[name, Boolean(value)]],
      );
      Object.assign(model, { price: readPrice(price) }, Object.fromEntries(flags));
    },
    "DELETE /admin/models": ({ site }, { id }) => {
      const model = findModel(site, id);
      site.models = site.models.filter(one => one !== model);
    },
    "POST /admin/models/scan": scan,
    "POST /admin/models/batch": addFound,
  },
};

const modelView = ({ service: _, ...model }: StoredModel): KeptModel => model;

const findModel = ({ models }: ModelKeepingRecords, id: unknown): StoredModel =>
  existing(models.find(one => one.id === id));

/** A free model costs 0; nothing at all is no price. */
function readPrice(value: unknown): number {
  const price = textOf(value).trim() === "" ? Number.NaN : Number(value);
  if (!(price >= 0 && price <= 1_000_000)) throw new Error("请填写单价，不能为空或小于 0。");
  return price;
}

/** A connection is found by its model's name, so no two have the same. */
const isKnown = ({ models }: ModelKeepingRecords, model: string): boolean => models.some(one => one.model === model);

function addModel(
  site: ModelKeepingRecords,
  fields: Pick<StoredModel, "model" | "label" | "price">,
  service: ModelService,
): void {
  site.models.push({
    id: randomUUID(),
    ...fields,
    provider: "custom",
    unit: "tokens",
    is_recommend: false,
    is_enabled: true,
    is_stable: false,
    service,
  });
}

/** Asks the address that was typed, and no other. Its key stays here. */
async function scan({ site }: UserCall<ModelKeepingRecords>, { base_url, api_key }: Fields) {
  const baseUrl = normaliseBaseUrl(textOf(base_url).trim());
  const key = textOf(api_key).trim();
  const models = await readModels({ base_url: baseUrl, api_key: key });
  const scan_id = randomUUID();
  site.scans.set(scan_id, { baseUrl, key });
  const items = [...new Set(models)]
    .filter(model => kindOf(model) === "text")
    .map((model): FoundModel => ({ model, label: model, scan_id }));
  return { items, service: serviceName(baseUrl), total: items.length };
}

const knownServices: [host: RegExp, name: string][] = [
  [/(?:^|\.)deepseek\.com$/, "DeepSeek"],
  [/(?:^|\.)bigmodel\.cn$/, "智谱"],
  [/(?:^|\.)moonshot\.cn$/, "Kimi"],
  [/^dashscope.*\.aliyuncs\.com$/, "通义"],
];

function serviceName(baseUrl: string): string {
  const { hostname } = new URL(baseUrl);
  return knownServices.find(([host]) => host.test(hostname))?.[1] ?? hostname;
}

function addFound({ site }: UserCall<ModelKeepingRecords>, { models, price }: Fields): { added: number } {
  const each = readPrice(price);
  if (!isRecords(models)) throw new Error("请先勾选要添加的模型");
  const chosen = models.map(found => {
    const service = site.scans.get(textOf(found.scan_id));
    if (!service) throw new ServiceRefusal("扫描结果已失效，请重新扫描。", 409);
    const model = readWords(found.model, 200);
    return { service, fields: { model, label: textOf(found.label).trim() || model, price: each } };
  });
  const before = site.models.length;
  for (const { service, fields } of chosen) if (!isKnown(site, fields.model)) addModel(site, fields, service);
  return { added: site.models.length - before };
}
