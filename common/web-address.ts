/** Returns an address that a page may load or embed. Undefined for anything else, such as a script's. */
export function webAddress(value: unknown): string | undefined {
  return withScheme(value, ["http:", "https:"]);
}

/** Like `webAddress`, but for a link, which may also start an e-mail or a call. */
export function linkAddress(value: unknown): string | undefined {
  return withScheme(value, ["http:", "https:", "mailto:", "tel:"]);
}

/**
 * Whether a text is a complete web address, or empty. False if the user seems to be still typing, as in "https://exam".
 */
export function isWholeAddress(text: string): boolean {
  const address = webAddress(text.trim());
  if (!address) return text.trim() === "";
  const { hostname, port } = new URL(address);
  return hostname.includes(".") || hostname === "localhost" || port !== "";
}

function withScheme(value: unknown, schemes: readonly string[]): string | undefined {
  if (typeof value !== "string" || !URL.canParse(value)) return undefined;
  return schemes.includes(new URL(value).protocol) ? value.trim() : undefined;
}
