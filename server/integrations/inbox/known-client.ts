import { isFreeMailDomain } from "../../lib/free-mail.js";
import { domainOf, splitAddressList } from "../mail/address-list.js";

export interface ClientProject {
  clientEmails?: string[] | undefined;
  clientDomains?: string[] | undefined;
}

/**
 * Checks whether a mail may contain what the team knows about a project's client. All its recipients must be saved on
 * the project: a stranger can copy in a client, use their name, or have an address at their mail provider.
 */
export function isKnownClient(to: string, project: ClientProject): boolean {
  return splitAddressList(to).length > 0 && unknownRecipients(to, project).length === 0;
}

/**
 * Returns the recipients who aren't saved on the project. Mail programs disagree on where an address ends, and a
 * stranger may have written this text, so everything that could be an address counts, even inside a name.
 */
export function unknownRecipients(to: string, project: ClientProject): string[] {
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

/** Checks whether all recipients of a mail also sent or received an earlier one. */
export function haveAllSeen(to: string, { from, to: receivers, cc = "" }: MailPeople): boolean {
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
