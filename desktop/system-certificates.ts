import tls from "node:tls";

/** Node.js has them from version 22.19 on. */
interface Stores {
  getCACertificates?(store: "default" | "system"): string[];
  setDefaultCACertificates?(certificates: string[]): void;
}

/**
 * Trusts whom the system trusts, as browsers do. Virus scanners and companies that look into secure connections answer
 * with a certificate that only the system knows. Gives whether that is possible.
 */
export function trustSystemCertificates(): boolean {
  const { getCACertificates, setDefaultCACertificates } = tls as Stores;
  if (!getCACertificates || !setDefaultCACertificates) return false;
  const trusted = getCACertificates("default");
  const all = new Set([...trusted, ...getCACertificates("system")]);
  if (all.size > new Set(trusted).size) setDefaultCACertificates([...all]);
  return true;
}
