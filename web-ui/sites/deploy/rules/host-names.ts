/** Splits a typed or pasted list, for example of host names, at white space and commas. */
export function splitHostList(text: string): string[] {
  return text.split(/[\s,]+/).filter(Boolean);
}

/** Returns an address's host name. Empty if `url` isn't a complete address. */
export function hostnameOf(url: string | null | undefined): string {
  return URL.canParse(url ?? "") ? new URL(url ?? "").hostname : "";
}

/** Returns the host name that the user means, because many users paste the whole address of a page. */
export function typedHostname(text: string): string {
  const typed = text.trim();
  if (!/[/:]/.test(typed)) return typed;
  return hostnameOf(typed.includes("://") ? typed : `https://${typed}`) || typed;
}
