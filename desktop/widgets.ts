import { randomUUID } from "node:crypto";
import type { ChannelRegistry } from "./channels";
import type { MainWindow } from "./main-window";
import type { Platform } from "./platform/types";

const MAX_DOCUMENT_BYTES = 4 * 1024 * 1024;
const MAX_DOCUMENTS = 8;

const headers = {
  "Content-Type": "text/html;charset=utf-8",
  "Content-Security-Policy":
    "sandbox allow-scripts allow-forms; default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; img-src data:; font-src data:; media-src data:; connect-src 'none'; frame-src 'none'; object-src 'none'; base-uri 'none'; form-action 'none'; frame-ancestors ltxy://app",
  "Cache-Control": "no-store",
  "Referrer-Policy": "no-referrer",
  "Permissions-Policy": "microphone=(), camera=(), geolocation=(), display-capture=(), usb=()",
};

interface WidgetParts {
  platform: Pick<Platform, "schemes">;
  ipc: ChannelRegistry;
  whenPageGoes: MainWindow["whenPageGoes"];
}

/** Small documents by the authors of world books, each under an address that nobody can guess. */
export function registerWidgets({ platform, ipc, whenPageGoes }: WidgetParts): void {
  const { schemes } = platform;
  const documents = new Map<string, string>();

  ipc.handle("widget:create", (_request, text) => {
    if (typeof text !== "string" || Buffer.byteLength(text) > MAX_DOCUMENT_BYTES)
      throw new Error("互动组件超过 4 MiB。");
    if (documents.size >= MAX_DOCUMENTS) throw new Error("请先关闭其他互动组件。");
    const address = `ltxy-widget://view/${randomUUID()}`;
    documents.set(address, text);
    return schemes.toPage(address);
  });
  ipc.handle("widget:close", (_request, address) => {
    const logical = typeof address === "string" ? schemes.toLogical(address) : null;
    return logical !== null && documents.delete(logical);
  });
  schemes.handle("ltxy-widget://view", ({ url }) => {
    const text = documents.get(url.href);
    return text ? { headers, body: text } : { status: 404, headers };
  });
  whenPageGoes(() => documents.clear());
}
