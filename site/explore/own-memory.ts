import { type Fields, isRecord } from "../../contract/loose-values";
import { readSessionValue, writeSessionValue } from "../requests/page-memory";

/** What this tab keeps for one reader. What a guest has chosen stays when they sign in, and is gone for anybody else. */
export function recallOwn(key: string, reader: string): Fields {
  try {
    const kept: unknown = JSON.parse(readSessionValue(key) ?? "");
    if (isRecord(kept) && (!kept.reader || kept.reader === reader)) return kept;
  } catch {
    // Nothing is kept, or nothing that can be read.
  }
  return {};
}

export const rememberOwn = (key: string, reader: string, fields: object): void =>
  writeSessionValue(key, JSON.stringify({ ...fields, ...(reader && { reader }) }));
