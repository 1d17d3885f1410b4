import type { Contact } from "../../../common/mail/inbox.js";

/** Parses the people in a header. Accepts misspelled entries too, because they only become suggestions. */
export function parseAddressHeader(text: string): { email: string; name: string | null }[] {
  // A name in quotes may contain commas, as in `"Müller, Zoë" <zoe@example.com>`.
  return (text.match(/(?:"[^"]*"|[^",])+/g) ?? []).flatMap((piece) => {
    const [, before = "", inside] = /^([^<]*)<([^<>]*)>$/.exec(piece.trim()) ?? [];
    const email = (inside ?? piece).trim().toLowerCase();
    if (!email.includes("@") || (inside === undefined && /\s/.test(email))) return [];
    const name = before
      .trim()
      .replace(/^["']|["']$/g, "")
      .trim();
    return [{ email, name: name || null }];
  });
}

/** Counts the people in the headers, the most frequent first. */
export function rankContacts(headers: readonly string[]): Contact[] {
  const contacts = new Map<string, Contact>();
  for (const { email, name } of headers.flatMap(parseAddressHeader)) {
    const known = contacts.get(email);
    contacts.set(email, { email, name: known?.name ?? name, count: (known?.count ?? 0) + 1 });
  }
  return [...contacts.values()].sort((a, b) => b.count - a.count || a.email.localeCompare(b.email));
}
