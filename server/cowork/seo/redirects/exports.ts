/*
 * Writes redirect rules as text for one of three platforms. `exportRedirects` picks the writer,
 * which hands `exportEach` a function that turns a rule into a line or a reason for leaving it
 * out. So a rule that the platform can't express ends up in `skipped` and doesn't stop the export.
 */
import { csvCell, csvText } from "../../../../common/csv.js";
import { withoutEnd } from "../../../../common/without-end.js";
import type { RedirectRule } from "./rule.js";

export interface ExportResult {
  text: string;
  written: number;
  skipped: { source: string; reason: string }[];
}

/**
 * The order matters: `toRankMath` fills its cells by position, so a change here needs the same
 * change there.
 */
export const RANK_MATH_COLUMNS = [
  "id",
  "source",
  "matching",
  "destination",
  "type",
  "category",
  "status",
  "ignore",
];

const BULK_CODES = [301, 302, 307, 308];
const GONE = 410;

/** Writes new rules for Rank Math, which creates a redirect for each row with an empty id. */
export function toRankMathImport(rows: readonly Readonly<Record<string, string>>[]): string {
  // Columns that a row lacks become empty cells, and keys that aren't columns are dropped.
  return csvText([RANK_MATH_COLUMNS, ...rows.map((row) => RANK_MATH_COLUMNS.map((name) => row[name] ?? ""))]);
}

export function exportRedirects(
  format: "cloudflare" | "rankmath" | "shopify",
  rules: readonly RedirectRule[],
  { siteUrl = "" }: { siteUrl?: string } = {},
): ExportResult {
  if (format === "cloudflare") return toCloudflare(rules, siteUrl);
  return format === "rankmath" ? toRankMath(rules) : toShopify(rules);
}

/** Writes each rule, or reports why the target platform can't have it. */
function exportEach(
  rules: readonly RedirectRule[],
  header: string | null,
  lineOf: (rule: RedirectRule) => { line: string } | { reason: string },
): ExportResult {
  const lines: string[] = [];
  const skipped: ExportResult["skipped"] = [];
  for (const rule of rules) {
    const result = lineOf(rule);
    if ("line" in result) lines.push(result.line);
    else skipped.push({ source: rule.source, reason: result.reason });
  }
  // Without a header, as for Cloudflare, the text starts with the first rule. `written` doesn't
  // count the header.
  const text = [...(header === null ? [] : [header]), ...lines].join("\n");
  return { text, written: lines.length, skipped };
}

/**
 * Other destinations count as paths, which `toCloudflare` puts behind the site's address.
 */
const elsewhere = (destination: string) => /^https?:\/\//i.test(destination);

function toCloudflare(rules: readonly RedirectRule[], siteUrl: string): ExportResult {
  const site = withoutEnd(siteUrl.trim(), "/");
  const host = site.replace(/^https?:\/\//i, "");
  const written = new Set<string>();
  return exportEach(rules, null, ({ source, destination, code, matching }) => {
    if (!destination) return { reason: `A ${code} has no destination to redirect to.` };
    if (!BULK_CODES.includes(code)) return { reason: `Cloudflare does not accept a ${code}.` };
    if (matching !== "exact") return { reason: `Bulk Redirects cannot express a '${matching}' rule.` };
    if (source.includes("?")) return { reason: "A Cloudflare source URL cannot include a query string." };
    if (written.has(source))
      return { reason: "Already in this list. Cloudflare rejects a list with the same source twice." };
    // Remember the source only after all checks, so that a skipped rule doesn't block a later one
    // with the same source. Of several that pass, the first wins.
    written.add(source);
    const target = elsewhere(destination) ? destination : `${site}${destination}`;
    return { line: `${csvCell(`${host}${source}`)},${csvCell(target)},${code}` };
  });
}

function toRankMath(rules: readonly RedirectRule[]): ExportResult {
  return exportEach(
    rules,
    RANK_MATH_COLUMNS.join(","),
    ({ id = "", source, destination, code, matching }) => {
      // An empty destination is fine for a 410, which leads nowhere. Any other code needs one.
      if (!destination && code !== GONE) return { reason: "No destination, and not a 410." };
      // Drops one leading slash, so "/old" becomes "old". The destination keeps its own.
      const cells = [source.replace(/^\//, ""), matching, destination].map(csvCell);
      return { line: [id, ...cells, code, "", "active", ""].join(",") };
    },
  );
}

function toShopify(rules: readonly RedirectRule[]): ExportResult {
  return exportEach(rules, "Redirect from,Redirect to", ({ source, destination, code, matching }) => {
    // This comes before the check of the code, so a 410 without a destination is reported as
    // having none.
    if (!destination) return { reason: `A ${code} has no destination to redirect to.` };
    if (code !== 301) return { reason: `Shopify redirects are permanent; this is a ${code}.` };
    if (matching !== "exact") return { reason: `Shopify cannot express a '${matching}' rule.` };
    return { line: `${csvCell(source)},${csvCell(destination)}` };
  });
}
