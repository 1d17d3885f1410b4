import { parseCsv, readCells } from "../../../../common/csv.js";
import { normaliseDestination, normaliseRedirectUrl, withScheme } from "./normalise-url.js";
import { isGone, type ReadRules, type RedirectRule, type UnreadableLine } from "./rule.js";
import { siteHostOf } from "./site-host.js";

export type RedirectFormat = "htaccess" | "cloudflare" | "csv";

const LOOKED_AT = 4_000;
const UNREADABLE_LENGTH = 120;
const DEFAULT_CODE = 301;
const TEMPORARY = 302;

const SOURCE_COLUMNS = [
  "source",
  "source url",
  "from",
  "redirect from",
  "old url",
  "old_url",
  "source_url",
  "request uri",
];
const DESTINATION_COLUMNS = [
  "destination",
  "destination url",
  "target",
  "target url",
  "to",
  "redirect to",
  "new url",
  "new_url",
  "target_url",
];
const TYPE_COLUMNS = ["type", "status", "status code", "status_code", "code", "redirect type"];

export function detectRedirectFormat(text: string): RedirectFormat {
  const start = text.slice(0, LOOKED_AT);
  const line = start.split("\n").find((each) => each.trim() !== "") ?? "";
  // Some shops call their columns "Redirect from" and "Redirect to", like a directive.
  const { from, to } = columnsOf(parseCsv(line).headers);
  if (from !== undefined && to !== undefined) return "csv";
  if (/^[ \t]*(?:Redirect(?:Match|Permanent|Temp)?|Rewrite(?:Rule|Engine))[ \t]/im.test(start))
    return "htaccess";
  const [field = "", ...others] = fieldsOf(line);
  const isAddress = field.includes("/") || /^[a-z0-9-]+(?:\.[a-z0-9-]+)+$/i.test(field);
  return isAddress && others.length > 0 ? "cloudflare" : "csv";
}

function columnsOf(headers: readonly string[]) {
  const column = (names: readonly string[]) =>
    headers.find((header) => names.includes(header.trim().toLowerCase()));
  return { from: column(SOURCE_COLUMNS), to: column(DESTINATION_COLUMNS), type: column(TYPE_COLUMNS) };
}

/** Copied from a spreadsheet, a list has tabs. */
const fieldsOf = (line: string) =>
  (readCells(line, line.includes("\t") ? "\t" : ",")[0] ?? []).slice(0, 3).map((field) => field.trim());

/** A rule with its addresses as the file has them. */
interface WrittenRule extends RedirectRule {
  /** The line to name when the source can't be used. */
  line?: string;
}

function normaliseRules(
  written: readonly WrittenRule[],
  unreadable: UnreadableLine[],
  siteUrl: string | undefined,
): ReadRules {
  const siteHost = siteHostOf(written, siteUrl);
  const redirects: RedirectRule[] = [];
  for (const { line, ...rule } of written) {
    const source = rule.matching === "regex" ? rule.source : normaliseRedirectUrl(rule.source);
    if (source === "") {
      if (line !== undefined) unreadable.push({ line, reason: "No usable source." });
      continue;
    }
    redirects.push({ ...rule, source, ...destinationOf(rule, siteHost) });
  }
  return { redirects, unreadable, siteHost };
}

function destinationOf({ destination, code }: WrittenRule, siteHost: string | null) {
  const page = isGone(code) ? "" : normaliseDestination(destination, siteHost);
  return { destination: page, ...(page && { written: destination.trim() }) };
}

const REDIRECT = /^Redirect(Permanent|Temp)?\s+(?:(\d{3})\s+)?((?:\/|\^|https?:\/\/)\S*)\s+(\S+)$/i;
const REDIRECT_MATCH = /^RedirectMatch\s+(?:(\d{3})\s+)?(\S+)\s+(\S+)$/i;
const CODE_WORDS: Readonly<Record<string, number>> = { permanent: 301, temp: 302, seeother: 303 };
const REWRITE_RULE = /^RewriteRule\s+(\S+)\s+(\S+)(?:\s+\[([^\]]*)\])?$/i;

export function parseHtaccess(text: string, siteUrl?: string): ReadRules {
  const written: WrittenRule[] = [];
  const unreadable: UnreadableLine[] = [];
  for (const raw of text.split("\n")) {
    const line = raw.trim();
    if (line === "" || line.startsWith("#")) continue;
    const rule = readDirective(line);
    if (rule) written.push(rule);
    else if (rule === null && /^(?:Redirect|RewriteRule)/i.test(line))
      unreadable.push({ line, reason: "Could not read this redirect directive." });
  }
  return normaliseRules(written, unreadable, siteUrl);
}

/** Undefined for a rewrite that redirects nobody; null for what is no such directive. */
function readDirective(line: string): WrittenRule | null | undefined {
  const [, keyword, code, source, destination] = REDIRECT.exec(line) ?? [];
  if (source && destination) {
    const plain = keyword?.toLowerCase() === "permanent" ? DEFAULT_CODE : TEMPORARY;
    return { source, destination, code: code ? Number(code) : plain, matching: "exact" };
  }
  const [, matchCode, pattern, target] = REDIRECT_MATCH.exec(line) ?? [];
  if (pattern && target) {
    const given = matchCode ? Number(matchCode) : TEMPORARY;
    return { source: pattern, destination: target, code: given, matching: "regex" };
  }
  const [rewrite, from, to, flags = ""] = REWRITE_RULE.exec(line) ?? [];
  if (!rewrite || !from || !to) return null;
  const flag = flags
    .split(",")
    .map((each) => /^(?:r|redirect)(?:=(\w+))?$/i.exec(each.trim()))
    .find((found) => found !== null);
  if (!flag) return undefined;
  const status = flag[1]?.toLowerCase() ?? "temp";
  const given = CODE_WORDS[status] ?? (Number(status) || TEMPORARY);
  return { source: from, destination: to, code: given, matching: "regex" };
}

export function parseCloudflareList(text: string, siteUrl?: string): ReadRules {
  const written: WrittenRule[] = [];
  const unreadable: UnreadableLine[] = [];
  for (const raw of text.replace(/^\uFEFF/, "").split("\n")) {
    const line = raw.trim();
    if (line === "") continue;
    const [source = "", destination = "", code = ""] = fieldsOf(line);
    if (source.toLowerCase() === "source_url") continue;
    if (!source || !destination) {
      unreadable.push({ line, reason: "A Cloudflare rule needs a source and a target." });
      continue;
    }
    written.push({
      source: withScheme(source),
      destination,
      code: Number(code) || DEFAULT_CODE,
      matching: "exact",
      line,
    });
  }
  return normaliseRules(written, unreadable, siteUrl);
}

export function parseRedirectCsv(text: string, siteUrl?: string): ReadRules {
  const { headers, rows } = parseCsv(text);
  const { from, to, type } = columnsOf(headers);
  if (from === undefined || to === undefined) {
    const reason = "No column looks like a redirect source and destination.";
    return { redirects: [], unreadable: [{ line: headers.join(", "), reason }], siteHost: null };
  }
  const written = rows.map((row): WrittenRule => {
    const code = /\b(?:301|302|307|308|410)\b/.exec(type === undefined ? "" : (row[type] ?? ""));
    return {
      source: withScheme(row[from] ?? "", { mayBeHostAlone: false }),
      destination: row[to] ?? "",
      code: code ? Number(code[0]) : DEFAULT_CODE,
      matching: "exact",
      line: JSON.stringify(row).slice(0, UNREADABLE_LENGTH),
    };
  });
  return normaliseRules(written, [], siteUrl);
}

/** Only such a file can be corrected: the plugin takes it back by its ids. */
export function isRankMathExport(headers: readonly string[]): boolean {
  return ["id", "source", "destination", "type"].every((name) => headers.includes(name));
}

/** One entry for each row; null for one that holds no rule. */
export function readRankMathRows(
  rows: readonly Record<string, string>[],
  siteUrl?: string,
): { rules: (RedirectRule | null)[]; siteHost: string | null } {
  const written = rows.map(({ id = "", source = "", destination = "", type = "", ...row }) => {
    const code = type.trim() === "" ? Number.NaN : Number(type);
    const matching = (row.matching ?? "exact").trim().toLowerCase() || "exact";
    const isOff = (row.status || "active").toLowerCase() !== "active" || destination === "DELETE";
    return { source, destination, code, matching, ...(id && { id }), ...(isOff && { isOff: true as const }) };
  });
  const siteHost = siteHostOf(written, siteUrl);
  const rules = written.map((rule) => {
    const source = normaliseRedirectUrl(rule.source, siteUrl);
    if (source === "" || !(rule.code >= 100 && rule.code <= 599)) return null;
    return { ...rule, source, ...destinationOf(rule, siteHost) };
  });
  return { rules, siteHost };
}
