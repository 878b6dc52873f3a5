import { setTimeout as pause } from "node:timers/promises";
import { INPUT_TOO_LONG, MODEL_LOADING, TOO_MANY_CALLS } from "../contract/chat";
import { readWhole } from "./service-call";

const UNPAID = "这个模型的服务账户余额不足，充值之前请换一个模型。";
export const UNWANTED = "服务的内容审核没有放行这段内容，请换一种写法，或换一个模型。";
const NOT_HERE = "这个服务不对当前网络所在的地区开放，请换一个服务。";

const refusals = new Map([
  [400, "服务拒绝了请求，请检查模型名称及接口兼容性。"],
  [401, "密钥无效，请在模型设置中更新。"],
  [402, UNPAID],
  [403, "当前凭据无权调用此模型。"],
  [404, "模型或接口不存在，请检查基础地址和模型名。"],
  [413, INPUT_TOO_LONG],
  [429, TOO_MANY_CALLS],
]);

/** What a refusal of a model service means for whoever has set it up. */
export const serviceError = (status: number): string => refusals.get(status) ?? `模型服务返回 HTTP ${status}`;

const MAX_REASON_BYTES = 65_536;

const REASON_MS = 3000;

/**
 * What a service has against a request, in its own words. They may repeat the key, so nobody may show them. Nobody waits
 * long for them either: that it refuses is known.
 */
export const readReason = (reply: Response): Promise<string> =>
  Promise.race([readWhole(reply, MAX_REASON_BYTES, "").then(String, () => ""), pause(REASON_MS, "", { ref: false })]);

/** What a reply says that refuses a request. */
export const explainRefusal = async (status: number, reply: Response, tooLong?: string): Promise<string> =>
  refusalText(await readReason(reply), serviceError(status), tooLong);

/** The sentence for a reason; one that nobody knows gets the usual sentence. */
export function refusalText(given: string, usual: string, tooLong = INPUT_TOO_LONG): string {
  const reason = given.replace(echo, "");
  if (unpaid.test(reason)) return UNPAID;
  if (wrongKey.test(reason)) return serviceError(401);
  if (notHere.test(reason)) return NOT_HERE;
  if (notFound.test(reason)) return serviceError(404);
  if (/loading model|model is (currently |still )?loading/i.test(reason)) return MODEL_LOADING;
  // Whoever asks too often is told of limits for a minute, not for a request.
  if (usual === TOO_MANY_CALLS) return usual;
  if (isTooLong(reason)) return tooLong;
  if (unwanted.test(reason)) return UNWANTED;
  // Each service has voices of its own. Models may be named after theirs.
  return /(?<![\w/-])voice(_id|s)?(?![\w-])|音色/i.test(reason)
    ? "这个服务没有所选的音色，请填写它支持的音色名称。"
    : usual;
}

/** What a service repeats of a story, which may be about anything. */
const echo = /"(flagged_)?input"\s*:\s*"(\\.|[^"\\])*"/g;

// Each service has its own words for the same thing.

const unpaid =
  /insufficient[ _](user_)?(quota|balance|credits?|funds)|balance is (too low|insufficient)|current_quota_error|arrearage|overdue|billing_(hard_limit|not_active)|used all available credits|FreeTierOnly|欠费|余额不足|额度(不足|已用尽)/i;

/** Not all answer it with 401. */
const wrongKey =
  /api[ _]key[ _](not valid|not found|expired|invalid)|(incorrect|invalid) api key|key was reported|login fail|unregistered callers|invalid authorization/i;

const notHere = /(location is|territory) not supported|not available in your (country|region)|request not allowed/i;

/** Some answer it as if all were well. */
const notFound = /unexpected endpoint|unknown model/i;

/** The model's window is too small for a request. */
export const isTooLong = (reason: string): boolean =>
  /context.(length|size|window|limit)|prompt (is too long|exceeds)|input length|input token count|token limit|max message tokens|reduce your message size|max_seq_len|string_too_long|at most \d+ characters|(text|input|prompt)\S* (is )?too long|maximum (text|input) length|超长|过长/i.test(
    reason,
  );

/** What the player or the story says is refused, not how it is sent. */
const unwanted =
  /data_?inspection_?failed|content.?filter|content management policy|content exists risk|content_policy|safety system|usage guidelines|was flagged|high risk|sensitive[_ ]?(content|words)|new_sensitive|censorship|敏感内容|"code":"?1301/i;
