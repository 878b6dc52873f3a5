import { readDataAddress } from "../../contract/data-address";
import type { ModelConnection } from "../../contract/library";
import { type Fields, isRecord, numberOf, textOf } from "../../contract/loose-values";
import { speechCost, speechUnits } from "../../contract/speech";
import type { ModelGateway } from "../../desktop/models";
import { ServiceRefusal } from "../../service/service-request";
import {
  answerOf,
  checkChoice,
  connectionOf,
  connectionOfSite,
  gatewayOf,
  type ModelRecords,
} from "../libraries/models";
import { bookPoints, type LedgerRecords, noteModelCall, spendPoints } from "../readers/ledger";
import type { User } from "../readers/people";
import type { UserCall } from "../requests/call";
import { readWords } from "../requests/fields";
import { addressOf, type MediaRecords } from "../requests/media";

export interface SpeechRecords extends MediaRecords, ModelRecords, LedgerRecords {
  /** Addresses of what has been spoken, by reader, text, voice and model. */
  spoken: Map<string, Promise<string>>;
}

/** What speaks: a model of the site, or one that the reader has brought along and pays elsewhere. */
interface Voice {
  connection: ModelConnection;
  provider: string;
  /** Points for one unit. */
  price: number;
}

export const speechModels = ({ models }: SpeechRecords): { model: string; price: number }[] =>
  models.filter(one => one.provider === "tts" && one.is_enabled).map(({ model, price }) => ({ model, price }));

export const quoteSpeech = ({ site, user }: UserCall<SpeechRecords>, fields: Fields) => ({
  cost: costOf(site, user, fields),
  // Nobody asks a fee for a voice here.
  voice_fee: 0,
  voice_fee_owner: true,
});

export async function speak(call: UserCall<SpeechRecords>, fields: Fields): Promise<{ url: string }> {
  const { site, user } = call;
  const { connection, provider, price } = findVoice(site, user, fields);
  const text = readWords(fields.text);
  const key = speechKey(user, fields);
  const known = site.spoken.get(key);
  if (known && provider !== "byok") return { url: await known };
  const cost = costOf(site, user, fields);
  if (cost > numberOf(fields.max_cost) && provider !== "byok")
    throw new ServiceRefusal("语音价格已经变化，请重新播放。", 400);
  spendPoints(site.ledger, user, cost);

  const speaking = ask(call, connection, gateway =>
    gateway.makeMedia(caller, { id: "speech", kind: "audio", text, voice: textOf(fields.voice_id) }),
  ).then(sound => addressOf(site.media, sound.dataUrl));
  // Whoever asks for the same meanwhile waits for it and doesn't pay again.
  if (price > 0) site.spoken.set(key, speaking);
  try {
    const url = await speaking;
    noteModelCall(site.ledger, {
      user_id: user.id,
      model: connection.model,
      provider,
      kind: "speech",
      units: speechUnits(text),
      points_cost: cost,
    });
    return { url };
  } catch (error) {
    if (price > 0) site.spoken.delete(key);
    bookPoints(site.ledger, user, cost, "refund");
    throw error;
  }
}

/** The words of a recording. Nobody pays for them. */
export async function transcribe(call: UserCall<SpeechRecords>, { file }: Fields): Promise<{ text: string }> {
  const { site, user } = call;
  const model = site.models.find(one => one.provider === "transcription" && one.is_enabled);
  if (!model) throw new ServiceRefusal("语音识别暂时不可用。", 400);
  const address = isRecord(file) ? textOf(file.data) : "";
  const bytes = Buffer.from(readDataAddress(address)?.base64 ?? "", "base64");
  if (bytes.length === 0) throw new ServiceRefusal("没有听清，请再说一次。", 400);
  const text = await ask(call, connectionOfSite(model), gateway => gateway.transcribe(caller, { id: "clip", bytes }));
  noteModelCall(site.ledger, { user_id: user.id, model: model.model, provider: model.provider, kind: "transcription" });
  return { text };
}

function findVoice(site: SpeechRecords, user: User, { provider, byok_id, model }: Fields): Voice {
  const own = checkChoice(site, user, { provider, byok_id }, "tts");
  if (own) return { connection: connectionOf(own), provider: "byok", price: 0 };
  const found = site.models.find(one => one.provider === "tts" && one.is_enabled && one.model === model);
  if (!found) throw new ServiceRefusal("这个语音模型已经停用，请换一个。", 400);
  return { connection: connectionOfSite(found), provider: found.provider, price: found.price };
}

/** What has been spoken to somebody once costs nothing the next time. */
const speechKey = (user: User, { text, voice_id, model }: Fields): string =>
  JSON.stringify([user.id, textOf(text).trim(), voice_id, model]);

function costOf(site: SpeechRecords, user: User, fields: Fields): number {
  const { price } = findVoice(site, user, fields);
  return site.spoken.has(speechKey(user, fields)) ? 0 : speechCost(price, readWords(fields.text));
}

/** Each request has a gateway of its own. What has been paid goes on when its reader leaves, and is there the next time. */
const caller = { id: "site", tell: () => {} };

async function ask<Answer>(
  { site, user }: UserCall<SpeechRecords>,
  connection: ModelConnection,
  work: (gateway: ModelGateway) => Promise<Answer>,
): Promise<Answer> {
  return answerOf(site, connection.id, work(gatewayOf(site, user, connection)));
}
