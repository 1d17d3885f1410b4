import type { ProjectMeta } from "../../../common/records/project.js";

/**
 * Moves e-mail addresses from the clients' domains to the clients' addresses. Users also type them as domains, but
 * those would match nobody.
 */
export function separateAddresses(meta: Pick<ProjectMeta, "clientDomains" | "clientEmails">): void {
  const { clientDomains = [], clientEmails = [] } = meta;
  const addresses = clientDomains.filter((domain) => domain.includes("@"));
  if (addresses.length === 0) return;
  meta.clientDomains = clientDomains.filter((domain) => !addresses.includes(domain));
  meta.clientEmails = cleanAddresses([...clientEmails, ...addresses]);
}

export function cleanAddresses(addresses: readonly string[]): string[] {
  const cleaned = addresses.map((address) => address.trim().toLowerCase());
  return [...new Set(cleaned.filter((address) => address.includes("@")))];
}
