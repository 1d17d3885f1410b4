/** What somebody typed or pasted, at every run of blanks and commas. */
export function splitHostList(text: string): string[] {
  return text.split(/[\s,]+/).filter(Boolean);
}

/** Empty for a text that is no full address. */
export function hostnameOf(url: string | null | undefined): string {
  return URL.canParse(url ?? "") ? new URL(url ?? "").hostname : "";
}

/** A host name as it was meant: people paste the whole address of a page. */
export function typedHostname(text: string): string {
  const typed = text.trim();
  if (!/[/:]/.test(typed)) return typed;
  return hostnameOf(typed.includes("://") ? typed : `https://${typed}`) || typed;
}
