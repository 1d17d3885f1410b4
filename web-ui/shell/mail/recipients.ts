import type { Contact } from "../../../common/mail/inbox.js";
import { partsOf } from "../../../common/parts-of.js";

const MAX_SUGGESTIONS = 8;

export function splitRecipients(text: string): string[] {
  return partsOf(text, ",");
}

/** Contacts that are not among the recipients yet and fit what was typed. */
export function suggestContacts(
  contacts: readonly Contact[],
  recipients: readonly string[],
  typed: string,
): Contact[] {
  const taken = new Set(recipients.map((address) => address.toLowerCase()));
  const query = typed.trim().toLowerCase();
  return contacts
    .filter(({ email }) => !taken.has(email))
    .filter(({ email, name }) => email.includes(query) || name?.toLowerCase().includes(query))
    .slice(0, MAX_SUGGESTIONS);
}

export function withRecipient(recipients: readonly string[], typed: string): string[] {
  const address = typed.trim().toLowerCase();
  const isKnown = recipients.some((other) => other.toLowerCase() === address);
  return address && !isKnown ? [...recipients, address] : [...recipients];
}

/** What a key adds that ends an entry: who types no address means the first person that fits. */
export function addressToAdd(typed: string, suggestions: readonly Contact[]): string {
  const [first] = suggestions;
  return first && !typed.includes("@") ? first.email : typed;
}
