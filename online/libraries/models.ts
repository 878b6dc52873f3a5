import type { ModelConnection, Settings } from "../../contract/library";
import type { ApiConfiguration, SiteModel } from "../../contract/online";
import type { MediaPrices } from "../../contract/play";
import { createModelGateway, type ModelGateway } from "../../desktop/models";
import { failureText } from "../../kit/failures";
import { ServiceRefusal } from "../../service/service-request";
import type { ModelContent } from "../content/models";
import type { User } from "../readers/people";

export interface ModelRecords {
  models: StoredModel[];
  /** Readers' own models, by user. */
  configurations: Map<string, StoredConfiguration[]>;
}

/** A model of the site, as the console keeps it. */
export interface StoredModel {
  id: string;
  label: string;
  model: string;
  /** "tts", "image" and "transcription" write no texts. */
  provider: string;
  unit: "tokens" | "char" | "image";
  /** Points for one unit; for tokens, for 1,000 of them. */
  price: number;
  is_recommend: boolean;
  is_enabled: boolean;
  is_stable: boolean;
  /** Where it is asked. */
  service: ModelService;
}

export interface ModelService {
  baseUrl: string;
  /** Never leaves the service. */
  key: string;
}

/** A reader's own model, with the key that only the service knows. */
export interface StoredConfiguration extends Omit<ApiConfiguration, "api_key_masked"> {
  api_key: string;
}

const units = new Map<string, StoredModel["unit"]>([
  ["tts", "char"],
  ["transcription", "char"],
  ["image", "image"],
]);

/** By what a provider's models are paid. */
export const unitOf = (provider: string): StoredModel["unit"] => units.get(provider) ?? "tokens";

export const createModels = (content: ModelContent[], service: ModelService): StoredModel[] =>
  content.map(({ model, label, provider, price, isRecommended = false, isStable = false }, place) => ({
    id: `model-${place + 1}`,
    label,
    model,
    provider,
    unit: unitOf(provider),
    price,
    is_recommend: isRecommended,
    is_enabled: true,
    is_stable: isStable,
    service,
  }));

const writes = ({ unit, is_enabled }: StoredModel): boolean => unit === "tokens" && is_enabled;

/** What readers can choose from, the recommended ones first. */
export const offeredModels = ({ models }: ModelRecords): SiteModel[] =>
  textModels(models).map(({ id, label, model, provider, price, is_recommend }) => ({
    id,
    label,
    model,
    provider,
    price,
    is_recommend,
  }));

const textModels = (models: StoredModel[]): StoredModel[] =>
  models.filter(writes).sort((a, b) => Number(b.is_recommend) - Number(a.is_recommend));

export const configurationsOf = ({ configurations }: ModelRecords, user?: User): StoredConfiguration[] =>
  (user && configurations.get(user.id)) ?? [];

/**
 * The connections of a reader's libraries. The site's stand before the reader's own: where a model is chosen by its name,
 * the first one counts, and nobody's own may take the place of the site's.
 */
export function connectionsFor(site: ModelRecords, user?: User): Pick<Settings, "connections" | "mediaModels"> {
  const own = configurationsOf(site, user).filter(one => one.type === "text");
  const speaking = site.models.filter(one => !writes(one) && one.is_enabled);
  const first = (provider: string) => {
    const found = speaking.find(one => one.provider === provider);
    return found && { connectionId: found.id, model: found.model };
  };
  return {
    connections: [...[...textModels(site.models), ...speaking].map(connectionOfSite), ...own.map(connectionOf)],
    mediaModels: { image: first("image"), audio: first("tts"), transcription: first("transcription") },
  };
}

export const connectionOfSite = ({ id, label, model, provider, service }: StoredModel): ModelConnection => ({
  id,
  name: label,
  model,
  provider,
  baseUrl: service.baseUrl,
  streamUsage: true,
});

export const connectionOf = ({ id, name, model, base_url }: StoredConfiguration): ModelConnection => ({
  id,
  name,
  model,
  baseUrl: base_url,
  provider: "byok",
});

/** Speaks to one model alone, which paints, speaks or listens. */
export function gatewayOf(site: ModelRecords, user: User, connection: ModelConnection): ModelGateway {
  const binding = { connectionId: connection.id, model: connection.model };
  return createModelGateway({
    settings: () => ({
      connections: [connection],
      mediaModels: { image: binding, audio: binding, transcription: binding },
    }),
    keyOf: async id => keyOf(site, user, id),
  });
}

/**
 * Waits for what a model makes. The site's own models are its keepers' business: of a wrong key or address a reader learns
 * only that another model may help.
 */
export async function answerOf<Answer>(
  site: ModelRecords,
  connectionId: unknown,
  asked: Promise<Answer>,
): Promise<Answer> {
  try {
    return await asked;
  } catch (cause) {
    if (!aboutSetup.test(failureText(cause)) || !site.models.some(one => one.id === connectionId)) throw cause;
    console.warn(cause);
    throw new Error("这个模型暂时没有回应，请换一个模型，或稍后再试。", { cause });
  }
}

const aboutSetup = /密钥|凭据|地址|接口|地区|服务账户|HTTP \d/;

/** Empty for a service that needs none. */
export const keyOf = (site: ModelRecords, user: User | undefined, connectionId: string): string =>
  site.models.find(one => one.id === connectionId)?.service.key ??
  configurationsOf(site, user).find(one => one.id === connectionId)?.api_key ??
  "";

/**
 * Gives the reader's own model that a request names. "byok" counts only with one of that kind: nothing else may answer in
 * its place.
 */
export function checkChoice(
  site: ModelRecords,
  user: User,
  { provider, byok_id }: Record<string, unknown>,
  type: StoredConfiguration["type"] = "text",
): StoredConfiguration | undefined {
  const own = configurationsOf(site, user).find(one => one.id === byok_id && one.type === type);
  if ((provider === "byok" || byok_id) && !own)
    throw new ServiceRefusal("这个自定义接口已经不在，请重新选择模型。", 400);
  return own;
}

/** What the site's first models for it ask. */
export function mediaPrices(site: ModelRecords): MediaPrices {
  const priceOf = (provider: string) =>
    site.models.find(one => one.provider === provider && one.is_enabled)?.price ?? 0;
  return { text: offeredModels(site)[0]?.price ?? 0, image: priceOf("image"), audio: priceOf("tts") };
}
