import { createCipheriv, randomBytes } from "node:crypto";
import type { RealNameCase } from "../../contract/administration";
import { type Fields, textOf } from "../../contract/loose-values";
import { ServiceRefusal } from "../../service/service-request";
import { realNames } from "../content/real-names";
import { type NoticeRecords, notify } from "../readers/notices";
import type { PeopleRecords, User } from "../readers/people";
import { alreadyHandled, existing } from "../requests/call";

export interface RealNameRecords extends PeopleRecords, NoticeRecords {
  realNames: RealNames;
}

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

export function createRealNames(): RealNames {
  const created: RealNames = { key: randomBytes(32), given: new Map() };
  for (const { by, isVerified = false, ...fields } of realNames) {
    giveRealName(created, { id: by }, fields);
    Object.assign(created.given.get(by) ?? {}, { is_verified: isVerified });
  }
  return created;
}

export function giveRealName({ key, given }: RealNames, user: Pick<User, "id">, fields: Fields): void {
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

/** Those who wait come first. */
export const realNameCases = ({ realNames, people }: RealNameRecords): RealNameCase[] =>
  [...realNames.given]
    .flatMap(([id, { real_name, masked_id, is_verified }]) => {
      const user = people.users.get(id);
      return user ? [{ id, name: user.name, email: user.email, real_name, masked_id, real_verified: is_verified }] : [];
    })
    .sort((a, b) => Number(a.real_verified) - Number(b.real_verified));

/** Where name and masked number are sent, they are what a keeper saw: somebody rejected may have sent others since. */
export function decideRealName({ realNames: { given }, people, notices }: RealNameRecords, fields: Fields): void {
  const { action, real_name, masked_id } = fields;
  const userId = textOf(fields.user_id);
  const known = existing(given.get(userId));
  const seen = { real_name: real_name ?? known.real_name, masked_id: masked_id ?? known.masked_id };
  if (known.is_verified || seen.real_name !== known.real_name || seen.masked_id !== known.masked_id)
    throw alreadyHandled();
  if (action !== "approve" && action !== "reject") throw new Error("请选择通过或驳回。");
  if (action === "approve") known.is_verified = true;
  else given.delete(userId);
  notify(notices, people.users.get(userId), "system", {
    title: action === "approve" ? "你的实名认证已通过" : "你的实名认证未通过",
    content: action === "approve" ? "" : "请核对姓名与证件号码后重新提交。",
  });
}

function seal(key: Buffer, text: string): Buffer {
  const nonce = randomBytes(12);
  const cipher = createCipheriv("aes-256-gcm", key, nonce);
  const sealed = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
  return Buffer.concat([nonce, cipher.getAuthTag(), sealed]);
}
