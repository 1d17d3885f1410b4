const MAIL = /^[^\s@:/]+@[^\s@:/]+\.[^\s@:/]+$/;

/** Returns the web or mail address that a note's link opens. Null if the text is neither. */
export function noteLinkTarget(text: string): string | null {
  const address = text.trim();
  if (/^(https?:\/\/|mailto:)/i.test(address)) return address;
  if (address.startsWith("www.")) return `https://${address}`;
  return MAIL.test(address) ? `mailto:${address}` : null;
}
