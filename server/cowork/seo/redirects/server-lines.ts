import { withoutEnd } from "../../../../common/without-end.js";
import { exactDestination, normaliseDestination } from "./normalise-url.js";
import { beginningOf, tryablePattern } from "./patterns.js";
import type { ReadFile } from "./read-map.js";
import { PAGE_VARIABLES } from "./read-rules.js";
import { isComparable, type RedirectRule } from "./rule.js";

/** A line that a server applies, with the texts for messages about it. */
export interface Line {
  file: string;
  /** The page, or the pattern as written in the file. */
  source: string;
  /** Empty if the page is gone. */
  target: string;
  rule: RedirectRule;
  at: number;
  /** Whether the line always leads its pages to this target, as far as the file shows. */
  isCertain: boolean;
  /** The line's pattern. Null if the line is for a single page or a folder. */
  expression: RegExp | null;
  isReadable: boolean;
  siteHost: string | null;
}

/** Where a line leads the visitors of a page. */
export interface Step {
  /** The address, as `exactDestination` returns it. Empty if the page is gone. */
  end: string;
  page: string;
  /**
   * Whether the line gives each page its own new address, as with a moved folder, and doesn't apply to that address.
   */
  isMoved?: boolean;
}

interface ServerLines {
  lines: Line[];
  /** Returns the lines that may redirect a page, in the order in which the server tries them. */
  linesFor(page: string): readonly Line[];
}

export function linesOfFiles(files: readonly ReadFile[], host: string | null): ServerLines {
  const lines = files
    .flatMap((file) => file.served.filter(isFollowed).map((rule) => ({ file, rule })))
    .map(({ file, rule }, at) => lineOf(file, rule, at, host));
  const single = new Map<string, Line[]>();
  const folders = new Map<string, Line[]>();
  const patterns = new Map<string, Line[]>();
  const add = (index: Map<string, Line[]>, key: string, line: Line) => {
    const known = index.get(key);
    if (known) known.push(line);
    else index.set(key, [line]);
  };
  for (const line of lines) {
    const { pattern } = line.rule;
    if (line.expression && pattern) add(patterns, beginningOf(pattern), line);
    if (!isComparable(line.rule)) continue;
    add(single, line.rule.pattern?.ignoresCase ? line.source.toLowerCase() : line.source, line);
    if (line.rule.hasPagesBelow) add(folders, line.source, line);
  }
  return {
    lines,
    linesFor(page) {
      const path = pathOf(page);
      const [forRewrites, forOthers] = [true, false].map((isRewrite) => spellingsOf(path, isRewrite));
      const isFor = ({ expression, rule }: Line) =>
        (rule.pattern?.isRewrite ? forRewrites : forOthers)?.some((text) => expression?.test(text));
      const named = new Set([
        ...(single.get(page) ?? []),
        // Also take the lines for the page without its query, because a server only compares the path.
        ...(path === page ? [] : (single.get(path) ?? []).filter(({ rule }) => isOfServer(rule))),
        ...(single.get(path.toLowerCase()) ?? []).filter(({ rule }) => rule.pattern?.ignoresCase),
        ...(folders.size > 0 ? foldersOf(path).flatMap((folder) => folders.get(folder) ?? []) : []),
        // Only try patterns that can match, because thousands of patterns on thousands of pages would take minutes.
        ...(patterns.size > 0
          ? beginningsOf(path).flatMap((text) => patterns.get(text)?.filter(isFor) ?? [])
          : []),
      ]);
      return [...named].sort((one, other) => one.at - other.at);
    },
  };
}

const isFollowed = (rule: RedirectRule) =>
  !rule.isForOthers && !rule.isOff && (isComparable(rule) || rule.pattern !== undefined);

const isOfServer = ({ pattern, hasPagesBelow }: RedirectRule) => pattern !== undefined || hasPagesBelow;

function lineOf({ name, siteHost }: ReadFile, rule: RedirectRule, at: number, host: string | null): Line {
  const { source, destination, written = destination, pattern, isConditional } = rule;
  const facts = { file: name, source, rule, at, siteHost: siteHost ?? host };
  if (!pattern || isComparable(rule)) {
    const target = destination && exactDestination(written, host);
    return { ...facts, target, isCertain: true, expression: null, isReadable: true };
  }
  const expression = tryablePattern(pattern.text, pattern);
  return {
    ...facts,
    target: pattern.target ?? "",
    isCertain: !isConditional && pattern.target !== undefined,
    expression,
    isReadable: expression !== null,
  };
}

const pathOf = (page: string) => page.replace(/\?.*/s, "");

/** Returns the folders of a page: "/a/b/c" is in "/", "/a" and "/a/b". */
function foldersOf(page: string): string[] {
  const names = page.split("/").slice(0, -1);
  return names.map((_, at) => names.slice(0, at + 1).join("/") || "/");
}

/** Returns all beginnings of a path, from the empty text to the whole path with a final slash. */
function beginningsOf(path: string): string[] {
  const asked = `${decoded(path)}/`.toLowerCase();
  return Array.from({ length: asked.length + 1 }, (_, length) => asked.slice(0, length));
}

/** Returns where a line leads the visitors of a page. Null if they stay on the page. */
export function stepOf(line: Line, page: string, host: string | null): Step | null {
  const { rule, source, target, expression } = line;
  const path = pathOf(page);
  if (expression) return stepOfPattern(line, expression, path, host);
  const isBelow = rule.hasPagesBelow && path !== source;
  if (!isBelow || !target) return { end: target, page: rule.destination };
  const folder = withoutEnd(source, "/");
  const rest = path.slice(folder.length);
  const to = withoutEnd(rule.destination, "/") + rest;
  return { end: withoutEnd(target, "/") + rest, page: to, isMoved: !to.startsWith(`${folder}/`) };
}

/** Whether a line keeps a page from later rewrites, like "^blog/ - [L]" above a rewrite for the whole site. */
export function endsRewritesFor({ rule, expression }: Line, page: string): boolean {
  const isCertain = rule.endsRewrites && !rule.isConditional;
  return isCertain ? expression?.test(decoded(pathOf(page)).slice(1)) === true : false;
}

function stepOfPattern(
  { rule: { pattern }, siteHost }: Line,
  expression: RegExp,
  path: string,
  host: string | null,
): Step | null {
  const spelling = spellingsOf(path, pattern?.isRewrite === true).find((text) => expression.test(text));
  const match = spelling === undefined ? null : expression.exec(spelling);
  if (!match) return null;
  if (!pattern?.target) return { end: "", page: "" };
  const address = pattern.target
    .replace(/^https?:\/\/(?:www\.)?%\{(?:HTTP_HOST|SERVER_NAME)\}/i, "")
    .replace(PAGE_VARIABLES, (name) => (/URI/i.test(name) ? path : (host ?? "")))
    // Escape these characters again, as a server does. Otherwise the path would end at the first of them.
    .replace(/\$(\d)/g, (_, group) => (match[Number(group)] ?? "").replace(/[%?#]/g, encodeURIComponent))
    .replace(/\s/g, "%20");
  const to = normaliseDestination(address, siteHost);
  // If the line only changes the host, "https" or the final slash, the visitor stays on the page.
  if (to === path) return null;
  const isOwnPath = /\$\d|%\{REQUEST_URI\}/i.test(pattern.target);
  const staysHere = to.startsWith("/");
  const isMoved = isOwnPath && !(staysHere && expression.test(pattern.isRewrite ? to.slice(1) : to));
  return { end: exactDestination(address, host), page: to, isMoved };
}

/** Returns a page as patterns see it, with and without a final slash. Rewrites see it without the first slash. */
function spellingsOf(path: string, isRewrite: boolean): string[] {
  const seen = isRewrite ? decoded(path).slice(1) : decoded(path);
  return path === "/" ? [seen] : [seen, `${seen}/`];
}

function decoded(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}
