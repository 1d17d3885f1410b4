/** One redirect, whatever kind of file it was read from. */
export interface RedirectRule {
  /** The path, or the pattern as it was written. */
  source: string;
  /** A path on the site, an address elsewhere, or nothing where the page is gone. */
  destination: string;
  /** The destination as it stands in the file, with its campaign marks and the place on the page. */
  written?: string;
  code: number;
  /** "exact" and "regex", or the word of the export. */
  matching: string;
  /** Of the redirect in the plugin that exported it. Several sources can share one. */
  id?: string;
  /** Where it leads depends on the request. */
  isVariable?: true;
  /** It takes the pages below its own along, each to the same place below the destination. */
  hasPagesBelow?: true;
  /** Switched off, or marked for deletion. */
  isOff?: true;
}

export interface UnreadableLine {
  line: string;
  reason: string;
}

export interface ReadRules {
  redirects: RedirectRule[];
  unreadable: UnreadableLine[];
  /** The site of the paths, as far as the file or the user tells. */
  siteHost: string | null;
}

export interface MapFile {
  name: string;
  text: string;
}

const GONE = [410, 451];
export const isGone = (code: number) => GONE.includes(code);

/** Whether the rule takes one address somewhere, so that it can be compared with others. */
export function takesPart({ matching, isOff }: RedirectRule): boolean {
  return matching === "exact" && !isOff;
}
