const MAIL = /^[^\s@:/]+@[^\s@:/]+\.[^\s@:/]+$/;

/** Where a note's link leads: into the web or to a mail. Null for what is neither. */
export function noteLinkTarget(text: string): string | null {
  const address = text.trim();
  if (/^(https?:\/\/|mailto:)/i.test(address)) return address;
  if (address.startsWith("www.")) return `https://${address}`;
  return MAIL.test(address) ? `mailto:${address}` : null;
}
