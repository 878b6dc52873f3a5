import type { Fields } from "../../contract/loose-values";
import { readSessionValue, recordIn, writeSessionValue } from "../requests/page-memory";

/** What this tab keeps for one reader. What a guest has chosen stays when they sign in, and is gone for anybody else. */
export function recallOwn(key: string, reader: string): Fields {
  const kept = recordIn(readSessionValue(key)) ?? {};
  return !kept.reader || kept.reader === reader ? kept : {};
}

export const rememberOwn = (key: string, reader: string, fields: object): void =>
  writeSessionValue(key, JSON.stringify({ ...fields, ...(reader && { reader }) }));
