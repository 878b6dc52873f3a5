import { useSyncExternalStore } from "react";
import type { ApiConfiguration } from "../../contract/online";
import { listen } from "../requests/listen";
import { recall, remember } from "../requests/page-memory";
import { useSession } from "../requests/session";
import { siteApi } from "../requests/site-api";
import { useLoaded } from "./use-loaded";

/** Readers may bring models of their own. Whether those are used is one choice for the whole site. */

type Kind = ApiConfiguration["type"];

interface Configurations {
  items: ApiConfiguration[];
  configured: boolean;
}

const ENABLED = "bm_byok_enable";
const CHOSEN = "bm_byok_id_";

/** Tells this page of a choice; other pages learn of it from the storage. */
const CHANGED = "bm-byok-change";

export const readByokConfigs = (): Promise<Configurations> => siteApi.get<Configurations>("/user/byok");

export const isByokEnabled = (): boolean => recall(ENABLED) === "1";

export function setByokEnabled(isOn: boolean): void {
  remember(ENABLED, isOn ? "1" : "0");
  dispatchEvent(new Event(CHANGED));
}

export const selectedByokId = (type: Kind = "text"): string => recall(CHOSEN + type) ?? "";

export function setSelectedByokId(id: string, type: Kind = "text"): void {
  remember(CHOSEN + type, id);
  dispatchEvent(new Event(CHANGED));
}

export interface ByokSelection {
  /** The reader's own models of this kind, while they are switched on. */
  items: ApiConfiguration[];
  on: boolean;
  /** The one that answers: the chosen one, else the first. Undefined, the site's own models do. */
  eff: ApiConfiguration | undefined;
  setSel(id: string): void;
  refresh(): Promise<void>;
}

/** What is chosen at the moment, here or in another tab. */
export function useByokChoice(type: Kind = "text"): { on: boolean; chosen: string } {
  const on = useSyncExternalStore(followChoice, isByokEnabled);
  const chosen = useSyncExternalStore(followChoice, () => selectedByokId(type));
  return { on, chosen };
}

/** Names the reader's own model in a request, so that it answers in place of the site's. */
export const byOwnModel = (own: Pick<ApiConfiguration, "id"> | undefined) =>
  own && { provider: "byok", byok_id: own.id };

/** Whose models answer on the whole site, for who can change that. */
export function describeByok(isOn: boolean, items: ApiConfiguration[], chosen: string): string {
  if (!isOn) return "官方 API 模式（平台模型按积分计费）；开启自定义可免费游玩";
  if (items.length === 0) return "尚未配置接口（去个人中心「自定义 API」添加）";
  const texts = items.filter(({ type }) => !type || type === "text");
  const eff = texts.find(({ id }) => id === chosen) ?? texts[0];
  return eff
    ? `已启用：${eff.model}（游玩/聊天/生图统一使用，不扣积分）`
    : "已启用，但还没有文本接口：游玩和聊天仍按积分计费";
}

export function useByokSelection(type: Kind = "text"): ByokSelection {
  const { user } = useSession();
  const { on, chosen } = useByokChoice(type);
  const list = useLoaded(readByokConfigs, on && user ? user.id : null);
  const items = list.value?.items.filter(item => (item.type || "text") === type) ?? [];
  return {
    items,
    on,
    eff:
      items.find(({ id }) => id === chosen) ??
      items[0] ??
      (chosen && (list.isLoading || list.failure) ? unlisted(chosen, type) : undefined),
    setSel: id => setSelectedByokId(id, type),
    refresh: list.reload,
  };
}

/** As long as the list hasn't come, the service knows the chosen one by its id. Nothing else may answer meanwhile. */
const unlisted = (id: string, type: Kind): ApiConfiguration => ({
  id,
  type,
  name: "",
  model: "",
  base_url: "",
  api_key_masked: "",
});

const followChoice = (look: () => void) => listen({ storage: look, [CHANGED]: look });
