import type { MediaModelKind, Settings } from "./library";

/** The text-to-3D service, for the host that calls it and the page that stores its key. */
export const MESHY_BASE_URL = "https://api.meshy.ai";

/** What a query fails with when the service has forgotten the figure's job. Nothing is running there, nor will be paid. */
export const FIGURE_GONE = "服务已经没有这个 3D 任务，可以重新生成。";

const LOOPBACK_HOSTS = new Set(["127.0.0.1", "localhost", "[::1]"]);

/** A model service's base address in the one form under which keys are stored and requests are made. */
export function normaliseBaseUrl(address: string): string {
  if (!URL.canParse(address))
    throw new Error("服务地址不完整，请填写以 https:// 开头的地址，本机模型以 http:// 开头。");
  const url = new URL(address);
  const isWeb = url.protocol === "http:" || url.protocol === "https:";
  if (!isWeb || /[?#]/.test(url.href) || url.username || url.password)
    throw new Error("请输入不含账号、查询参数或片段的模型 API 地址。");
  if (url.protocol === "http:" && !LOOPBACK_HOSTS.has(url.hostname))
    throw new Error("在线服务须使用 HTTPS，本机模型可使用 localhost。");
  let base = url.href;
  // As long as there is one: a rest of them would give the same address another name.
  for (let end = endOf(base); end; end = endOf(base)) base = base.slice(0, -end.length);
  return base;
}

const endOf = (base: string) => ["/", "/chat/completions"].find(end => base.endsWith(end));

/** The name under which a connection's key is stored: a key belongs to its address. */
export function keyId(connectionId: string, baseUrl: string): string {
  return `${connectionId}@${normaliseBaseUrl(baseUrl)}`;
}

/** The service and model that the user has chosen for a kind of media; null until both are. */
export function mediaModelOf({ mediaModels }: Pick<Settings, "mediaModels">, kind: MediaModelKind) {
  const { connectionId, model } = mediaModels?.[kind] ?? {};
  return connectionId && model?.trim() ? { connectionId, model } : null;
}

/** The same for pages: where its connection has been removed since, nothing is chosen. */
export function usableMediaModel(settings: Pick<Settings, "connections" | "mediaModels">, kind: MediaModelKind) {
  const chosen = mediaModelOf(settings, kind);
  return settings.connections.some(({ id }) => id === chosen?.connectionId) ? chosen : null;
}
