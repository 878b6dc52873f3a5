import { isReserved } from "../../contract/loose-values";
import type { SchemeRequest } from "../platform/types";

/** The body of a page's request as a value: JSON, or a form whose files have become data addresses. */
export async function bodyOf({ method, headers, body }: SchemeRequest, limit: number): Promise<unknown> {
  if (method === "GET" || method === "HEAD") return {};
  const bytes = await body(limit);
  if (bytes.length === 0) return {};
  const type = headers["content-type"] ?? "";
  if (/multipart\/form-data|application\/x-www-form-urlencoded/i.test(type)) return readForm(bytes, type);
  return JSON.parse(bytes.toString());
}

async function readForm(bytes: Buffer, type: string): Promise<Record<string, unknown>> {
  const fields = new Map<string, unknown>();
  const form = await new Response(new Uint8Array(bytes), { headers: { "content-type": type } }).formData();
  for (const [name, value] of form) {
    if (isReserved(name)) continue;
    fields.set(name, typeof value === "string" ? value : await readFile(value));
  }
  return Object.fromEntries(fields);
}

async function readFile(file: File): Promise<object> {
  const data = Buffer.from(await file.arrayBuffer()).toString("base64");
  return { name: file.name, size: file.size, type: file.type, data: `data:${file.type};base64,${data}` };
}
