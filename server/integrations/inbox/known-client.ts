import { isFreeMailDomain } from "../../lib/free-mail.js";
import { domainOf, splitAddressList } from "../mail/address-list.js";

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

/**
 * Who of a mail's recipients is not saved on the project, each as far as the address can be read. Mail programs don't
 * agree on where one address ends and the next begins, and a stranger chooses the text: so whatever may be an address
 * counts, in a name too.
 */
export function strangersAmong(to: string, project: ClientProject): string[] {
  const addresses = savedValues(project.clientEmails);
  const domains = savedValues(project.clientDomains);
  const isSaved = (email: string) => {
    const domain = domainOf(email);
    return addresses.has(email) || (domains.has(domain) && !isFreeMailDomain(domain));
  };
  const strangers = splitAddressList(to).flatMap((piece) => {
    const emails = possibleAddresses(piece);
    return emails.length > 0 ? emails.filter((email) => !isSaved(email)) : piece;
  });
  return [...new Set(strangers)];
}

/** Whether all who get a mail were among the people of an earlier one. */
export function knowMail(to: string, { from, to: receivers, cc = "" }: MailPeople): boolean {
  const people = new Set([from, receivers, cc].flatMap(possibleAddresses));
  const readers = possibleAddresses(to);
  return readers.length > 0 && readers.every((email) => people.has(email));
}

interface MailPeople {
  from: string;
  to: string;
  cc?: string;
}

function possibleAddresses(text: string): string[] {
  const words = text.toLowerCase().split(/[\s<>()[\]",;:\\]+/);
  return words.filter((word) => word.includes("@")).map((word) => word.replace(/^'(.*)'$/, "$1"));
}

const savedValues = (values: readonly string[] = []) => new Set(values.map((value) => value.toLowerCase()));
