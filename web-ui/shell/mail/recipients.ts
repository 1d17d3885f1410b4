import type { Contact } from "../../../common/mail/inbox.js";
import { partsOf } from "../../../common/parts-of.js";

const MAX_SUGGESTIONS = 8;

export function splitRecipients(text: string): string[] {
  return partsOf(text, ",");
}

/** Returns the contacts that match the typed text and aren't recipients yet. */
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

/** Returns the address to add when the user ends an entry. A text without "@" stands for the first suggestion. */
export function addressToAdd(typed: string, suggestions: readonly Contact[]): string {
  const [first] = suggestions;
  return first && !typed.includes("@") ? first.email : typed;
}
