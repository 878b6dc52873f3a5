import { createCipheriv, randomBytes } from "node:crypto";
import { type Fields, textOf } from "../contract/loose-values";
import { ServiceRefusal } from "../src/service/service-request";
import type { User } from "./people";

/** Who somebody says they are, for the site's keepers to confirm. */
export interface RealName {
  real_name: string;
  /** The number as it may be shown. */
  masked_id: string;
  /** The whole number, encrypted with AES-256-GCM: nonce, tag and text. */
  sealed_id: Buffer;
  is_verified: boolean;
}

export interface RealNames {
  /** It never leaves the process. */
  key: Buffer;
  /** By user. What a keeper rejects is removed, so that it can be sent anew. */
  given: Map<string, RealName>;
}

export const createRealNames = (): RealNames => ({ key: randomBytes(32), given: new Map() });

export function giveRealName({ key, given }: RealNames, user: User, fields: Fields): void {
  const name = textOf(fields.real_name).trim();
  const idNumber = textOf(fields.id_number).trim();
  const known = given.get(user.id);
  if (known)
    throw new ServiceRefusal(known.is_verified ? "已通过实名认证。" : "实名信息已提交，请等待管理员审核。", 400);
  if (!name || [...name].length > 50 || !/^\d{17}[\dXx]$/.test(idNumber))
    throw new ServiceRefusal("请填写真实姓名与正确的 18 位身份证号", 400);
  const masked_id = `${idNumber.slice(0, 3)}${"*".repeat(11)}${idNumber.slice(-4)}`;
  given.set(user.id, { real_name: name, masked_id, sealed_id: seal(key, idNumber), is_verified: false });
}

function seal(key: Buffer, text: string): Buffer {
  const nonce = randomBytes(12);
  const cipher = createCipheriv("aes-256-gcm", key, nonce);
  const sealed = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
  return Buffer.concat([nonce, cipher.getAuthTag(), sealed]);
}
