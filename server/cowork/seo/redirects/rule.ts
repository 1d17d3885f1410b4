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
  /** What an Apache file says of the pages that it is for, also where that is a single one. */
  pattern?: PagePattern;
  /** Whether it applies depends on the request. */
  isConditional?: true;
  /** It leads nobody anywhere, and keeps its pages from the rewrites below it. */
  endsRewrites?: true;
  /** It is for visitors of another host, or changes no more than the host. */
  isForOthers?: true;
}

export interface PagePattern {
  text: string;
  /** As it is written, for the parts of the page that go into it. Absent where more than the page is needed. */
  target?: string;
  /** A rewrite sees the page without its first slash. */
  isRewrite: boolean;
  ignoresCase: boolean;
}

export interface UnreadableLine {
  line: string;
  reason: string;
}

export interface ReadRules {
  redirects: RedirectRule[];
  /** All that a server follows, in its order: also the lines that say no more than that a page is gone. */
  served: RedirectRule[];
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
