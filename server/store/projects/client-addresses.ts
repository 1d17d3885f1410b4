import type { ProjectMeta } from "../../../common/records/project.js";

/**
 * Moves e-mail addresses from the list of the clients' domains to that of their addresses. Users sometimes enter an
 * address as a domain, which would match nobody.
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
