/** The site's own documents, which any page can open. */
export const legalDocuments = [
  { key: "agreement", title: "澜庭汐屿 用户协议", version: "V1" },
  { key: "privacy", title: "澜庭汐屿 隐私政策", version: "V1" },
  { key: "minor", title: "澜庭汐屿 未成年人保护说明", version: "V1" },
  { key: "aigc", title: "澜庭汐屿 AIGC 服务与 BYOK 免责声明", version: "V1" },
] as const;

export type LegalDocument = (typeof legalDocuments)[number];

export const LEGAL_OPEN = "ltxy-legal-open";

/** Opens a document in front of the page, or in place of the one that is open. */
export const openLegalDocument = (key: LegalDocument["key"]): boolean =>
  dispatchEvent(new CustomEvent(LEGAL_OPEN, { detail: key }));
