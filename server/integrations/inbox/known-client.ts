import { domainOf, parseAddressList, splitAddressList } from "../mail/address-list.js";
import { isFreeMailDomain } from "../mail/free-mail.js";

export interface ClientProject {
  clientEmails?: string[] | undefined;
  clientDomains?: string[] | undefined;
}

/**
 * Whether the program may tell somebody what the team knows of a project's client: all who get the mail are saved
 * there. Anybody can copy in a client, write their name, or have an address at their mail provider.
 */
export function isKnownClient(to: string, project: ClientProject): boolean {
  return splitAddressList(to).length > 0 && strangersAmong(to, project).length === 0;
}

/** Who of a mail's recipients is not saved on the project, each as far as the address can be read. */
export function strangersAmong(to: string, project: ClientProject): string[] {
  const addresses = savedValues(project.clientEmails);
  const domains = savedValues(project.clientDomains);
  return splitAddressList(to).flatMap((piece) => {
    const email = parseAddressList(piece)[0]?.email;
    if (!email) return piece;
    const domain = domainOf(email);
    const isSaved = addresses.has(email) || (domains.has(domain) && !isFreeMailDomain(domain));
    return isSaved ? [] : email;
  });
}

const savedValues = (values: readonly string[] = []) => new Set(values.map((value) => value.toLowerCase()));
