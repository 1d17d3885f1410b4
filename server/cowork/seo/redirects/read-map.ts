/*
 * Turns one redirect map of a supported format into rules of a common shape, and pools the rules
 * of several maps. The columns of Rank Math are checked first, because its "source" and
 * "destination" headers would also pass for a plain CSV file, and the row ids would be lost.
 */
import { parseCsv } from "../../../../common/csv.js";
import {
  detectRedirectFormat,
  isRankMathExport,
  parseCloudflareList,
  parseHtaccess,
  parseRedirectCsv,
  type RedirectFormat,
  readRankMathRows,
} from "./read-rules.js";
import type { MapFile, ReadRules, RedirectRule } from "./rule.js";

export interface ReadFile extends ReadRules {
  name: string;
  format: RedirectFormat | "rankmath";
}

const READERS = { htaccess: parseHtaccess, cloudflare: parseCloudflareList, csv: parseRedirectCsv };

export function readMapFile({ name, text }: MapFile, siteUrl?: string): ReadFile {
  const { headers, rows } = parseCsv(text);
  if (isRankMathExport(headers)) {
    const { rules, siteHost } = readRankMathRows(rows, siteUrl);
    // Rows without a valid rule vanish here and aren't listed as unreadable.
    const redirects = rules.filter((rule) => rule !== null);
    return { name, format: "rankmath", redirects, served: redirects, unreadable: [], siteHost };
  }
  const format = detectRedirectFormat(text);
  return { name, format, ...READERS[format](text, siteUrl) };
}

/** Returns the rules of several files as one list, without duplicates. */
export function poolRules(lists: readonly (readonly RedirectRule[])[]): RedirectRule[] {
  const pool = new Map<string, RedirectRule>();
  for (const rule of lists.flat()) {
    const { source, destination, code, matching, isOff } = rule;
    // `written` and `id` aren't part of the key, so rules that differ only there count as
    // duplicates and the first one stays.
    const key = JSON.stringify([source, destination, code, matching, isOff]);
    if (!pool.has(key)) pool.set(key, rule);
  }
  return [...pool.values()];
}
