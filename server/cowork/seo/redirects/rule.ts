/** A redirect, read from any kind of file. */
export interface RedirectRule {
  /** The path, or the pattern as written in the file. */
  source: string;
  /** A path on the site, or an address elsewhere. Empty if the page is gone. */
  destination: string;
  /** The destination as written in the file, with tracking parameters and anchor. */
  written?: string;
  code: number;
  /** "exact", "regex", or another word from the export. */
  matching: string;
  /** The redirect's id in Rank Math. Several sources can share one. */
  id?: string;
  /** Whether the destination depends on the request. */
  isVariable?: true;
  /** Whether the pages below the source are redirected too, each to the same path below the destination. */
  hasPagesBelow?: true;
  /** Whether the rule is switched off or marked for deletion. */
  isOff?: true;
  /** The pattern from an Apache file, even if it matches only one page. */
  pattern?: PagePattern;
  /** Whether the rule may only apply to some requests, for example to those with a certain query. */
  isConditional?: true;
  /** Whether the rule redirects nobody, but exempts the pages that it matches from all rewrites below it. */
  endsRewrites?: true;
  /** Whether the rule is for visitors of another host, or only changes the host. */
  isForOthers?: true;
}

export interface PagePattern {
  text: string;
  /**
   * The destination as written, with placeholders for parts of the page. Absent if it depends on more than the page.
   */
  target?: string;
  /** Whether the pattern is from a `RewriteRule`. The server then compares it with the path without the first slash. */
  isRewrite: boolean;
  ignoresCase: boolean;
}

export interface UnreadableLine {
  line: string;
  reason: string;
}

export interface ReadRules {
  redirects: RedirectRule[];
  /** All rules that a server applies, in its order. Includes lines that only say that a page is gone. */
  served: RedirectRule[];
  unreadable: UnreadableLine[];
  /** The host of the site that the paths belong to. Null if neither the file nor the user names it. */
  siteHost: string | null;
}

export interface MapFile {
  name: string;
  text: string;
}

const GONE = [410, 451];
export const isGone = (code: number) => GONE.includes(code);

/** Whether the rule redirects a single address, so that it can be compared with others. */
export function isComparable({ matching, isOff }: RedirectRule): boolean {
  return matching === "exact" && !isOff;
}
