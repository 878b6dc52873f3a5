import { isRecord } from "../../contract/loose-values";

let manifest: Promise<Record<string, unknown>> | undefined;

/** The pictures that stand for moving covers, by the film's address. The site needn't have any. */
export const posterManifest = (): Promise<Record<string, unknown>> => (manifest ??= readManifest().catch(() => ({})));

async function readManifest(): Promise<Record<string, unknown>> {
  const address = "/art/world-posters-20261027/manifest.json";
  const response = await fetch(address, { credentials: "omit", cache: "force-cache" });
  const answer: unknown = response.ok ? await response.json() : {};
  return isRecord(answer) ? answer : {};
}
