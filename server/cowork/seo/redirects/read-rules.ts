import { detectDelimiter, parseCsv, readCells } from "../../../../common/csv.js";
import { ownValue } from "../../../../common/json.js";
import { applyToSite, type Condition, readCondition } from "./conditions.js";
import { hostOf, normaliseDestination, normaliseRedirectUrl, withScheme } from "./normalise-url.js";
import { isGone, type PagePattern, type ReadRules, type RedirectRule, type UnreadableLine } from "./rule.js";
import { siteHostOf } from "./site-host.js";

export type RedirectFormat = "htaccess" | "cloudflare" | "csv";

const UNREADABLE_LENGTH = 120;
const DEFAULT_CODE = 301;
const TEMPORARY = 302;
const GONE = 410;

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
  const line = text.split("\n").find((each) => each.trim() !== "") ?? "";
  // Check for columns first, because some shops call them "Redirect from" and "Redirect to", which looks like a
  // directive.
  const { from, to } = columnsOf(parseCsv(line).headers);
  if (from !== undefined && to !== undefined) return "csv";
  // Search the whole text, because caches and hosting panels write many other directives before the first redirect.
  if (/^[ \t\uFEFF]*(?:Redirect(?:Match|Permanent|Temp)?|Rewrite(?:Rule|Engine))[ \t]/im.test(text))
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

const fieldsOf = (line: string) =>
  (readCells(line, detectDelimiter(line))[0] ?? []).slice(0, 3).map((field) => field.trim());

/** A rule whose addresses are still as written in the file. */
interface WrittenRule extends RedirectRule {
  /** The line to report if the source can't be used. */
  line?: string;
  conditions?: readonly Condition[];
  /** Whether the line only says that a page is gone. It isn't part of the redirect map then. */
  isGoneAlone?: true;
}

function normaliseRules(
  written: readonly WrittenRule[],
  unreadable: UnreadableLine[],
  siteUrl: string | undefined,
): ReadRules {
  const siteHost = siteHostOf(
    written
      .filter(({ isGoneAlone, endsRewrites }) => !isGoneAlone && !endsRewrites)
      .map((rule) => ({ ...rule, namesHost: rule.conditions?.some(({ isOnHost }) => isOnHost) ?? false })),
    siteUrl,
  );
  const redirects: RedirectRule[] = [];
  const served: RedirectRule[] = [];
  for (const { line, conditions = [], isGoneAlone, ...rule } of written) {
    const source = rule.matching === "regex" ? rule.source : normaliseRedirectUrl(rule.source);
    if (source === "") {
      if (line !== undefined) unreadable.push({ line, reason: "No usable source." });
      continue;
    }
    const read = underConditions({ ...rule, source, ...destinationOf(rule, siteHost) }, conditions, siteHost);
    served.push(read);
    if (!isGoneAlone && !read.endsRewrites) redirects.push(read);
  }
  return { redirects, served, unreadable, siteHost };
}

/**
 * Marks a rule that doesn't apply to all visitors of the site, or that only changes the host, so that it isn't compared
 * with other rules.
 */
function underConditions(
  rule: RedirectRule,
  conditions: readonly Condition[],
  siteHost: string | null,
): RedirectRule {
  if (conditions.length === 0) return rule;
  const holds = applyToSite(conditions, siteHost);
  const changesHostAlone = rule.matching === "exact" && rule.source === rule.destination;
  if (holds && !changesHostAlone) return rule;
  const source = rule.pattern?.text ?? rule.source;
  const why = holds === null ? { isConditional: true as const } : { isForOthers: true as const };
  return { ...rule, source, matching: "regex", ...why };
}

function destinationOf({ destination, code }: WrittenRule, siteHost: string | null) {
  const page = isGone(code) ? "" : normaliseDestination(destination, siteHost);
  return { destination: page, ...(page && { written: destination.trim() }) };
}

const CODE_WORDS: Readonly<Record<string, number>> = { permanent: 301, temp: 302, seeother: 303, gone: 410 };

export function parseHtaccess(text: string, siteUrl?: string): ReadRules {
  const written: WrittenRule[] = [];
  const unreadable: UnreadableLine[] = [];
  /** The conditions that were read since the last rule. They only apply to the next rule. */
  let conditions: Condition[] = [];
  // Join a line that ends in a backslash with the next one, which continues it.
  for (const raw of text.replace(/\\\r?\n/g, "").split("\n")) {
    const line = raw.trim();
    if (line === "" || line.startsWith("#")) continue;
    const [directive = "", ...words] = argumentsOf(line);
    const name = directive.toLowerCase();
    if (name === "rewritecond") conditions.push(readCondition(words));
    const rule = readDirective(name, words);
    if (rule) written.push(name === "rewriterule" ? { ...rule, conditions } : rule);
    if (name === "rewriterule") conditions = [];
    if ((rule === null || rule?.isGoneAlone) && /^(?:redirect|rewriterule)/.test(name))
      unreadable.push({ line, reason: "Could not read this redirect directive." });
  }
  return normaliseRules(written, unreadable, siteUrl);
}

/** Splits a line into words. Quoted words can contain spaces, and a backslash escapes the next character. */
function argumentsOf(line: string): string[] {
  const words = line.matchAll(/(["'])((?:(?!\1)[^\\]|\\.)*)\1|[^\s"]\S*/g);
  return [...words].map(([word, , quoted]) => quoted ?? word);
}

/** Turns a quoted or escaped word into an address. */
const addressIn = (word: string) => word.replace(/\\(.)/g, "$1").replace(/\s/g, "%20");

/**
 * Returns the rule of a line. Undefined for a rewrite that redirects nobody. Null if the line is no redirect, or can't
 * be read.
 */
function readDirective(name: string, words: readonly string[]): WrittenRule | null | undefined {
  if (name === "rewriterule") return readRewrite(words);
  const code = /^\d{3}$/.test(words[0] ?? "") ? Number(words[0]) : null;
  const [source = "", target, ...others] = code === null ? words : words.slice(1);
  if (/^(?:410|gone)$/i.test(words[0] ?? "") && words.length === 2) return readGone(name, words[1] ?? "");
  if (!source || !target || others.length > 0 || Object.hasOwn(CODE_WORDS, source.toLowerCase())) return null;
  const destination = addressIn(target);
  if (name === "redirectmatch") {
    const pattern = { text: source, target: destination, isRewrite: false, ignoresCase: false };
    return patternRule(pattern, destination, code ?? TEMPORARY);
  }
  const plain = { redirect: TEMPORARY, redirecttemp: TEMPORARY, redirectpermanent: DEFAULT_CODE }[name];
  if (plain === undefined || !/^(?:\/|\^|https?:\/\/)/i.test(source)) return null;
  const rule = { source: addressIn(source), destination, code: code ?? plain };
  return { ...rule, matching: "exact", hasPagesBelow: true };
}

function readGone(name: string, source: string): WrittenRule | null {
  const pattern = { text: source, target: "", isRewrite: false, ignoresCase: false };
  if (name === "redirectmatch") return { ...patternRule(pattern, "", GONE), isGoneAlone: true };
  if (name !== "redirect" || !/^(?:\/|https?:\/\/)/i.test(source)) return null;
  const rule = { source: addressIn(source), destination: "", code: GONE, matching: "exact" };
  return { ...rule, hasPagesBelow: true, isGoneAlone: true };
}

function readRewrite([source = "", target = "", ...rest]: readonly string[]): WrittenRule | null | undefined {
  // Join the flags, because there can be spaces between them.
  const flags = rest.join(" ");
  if (!source || !target || (flags !== "" && !/^\[.*\]$/.test(flags))) return null;
  const ignoresCase = /[[,]\s*(?:nc|nocase)\s*[,\]]/i.test(flags);
  const status = statusOf(flags.slice(1, -1).split(","), target);
  if (status === undefined) {
    const isLast = target === "-" && /[[,]\s*(?:l|last|end)\s*[,\]]/i.test(flags);
    const pattern = { text: source, isRewrite: true, ignoresCase };
    return isLast
      ? { source, destination: "", code: 0, matching: "regex", pattern, endsRewrites: true }
      : undefined;
  }
  const code = ownValue(CODE_WORDS, status) ?? (Number(status) || TEMPORARY);
  const destination = addressIn(target);
  // Leave out escaped characters, because an escaped percent sign, as in "\%20", doesn't start a variable.
  const variables = target.replace(/\\./g, "");
  const isVariable = VARIABLE.test(variables);
  const isOfPage = !VARIABLE.test(variables.replace(PAGE_VARIABLES, ""));
  const pattern = {
    text: source,
    isRewrite: true,
    ignoresCase,
    ...(isOfPage && { target: isGone(code) ? "" : destination }),
  };
  if (isVariable) return { source, destination, code, matching: "regex", isVariable, pattern };
  return patternRule(pattern, destination, code);
}

/** Matches a variable that contains part of the request, or a lookup in a map on the server. */
const VARIABLE = /%(?:\d|\{)|\$\{/;

/** Variables that only depend on the page, if the site has a single host. */
export const PAGE_VARIABLES = /%\{(?:HTTP_HOST|SERVER_NAME|REQUEST_URI)\}/gi;

/** Returns the status of a redirect, such as "301" or "gone". Undefined if the line doesn't redirect visitors. */
function statusOf(flags: readonly string[], target: string): string | undefined {
  const names = flags.map((flag) => flag.trim().toLowerCase());
  if (names.some((name) => /^(?:g|gone)$/.test(name))) return "gone";
  const redirect = names.find((name) => /^(?:r|redirect)(?:=\w+)?$/.test(name));
  if (redirect) return redirect.split("=")[1] ?? "temp";
  // A target on another site means a redirect, unless the server fetches the page itself.
  const isElsewhere = /^https?\\?:/i.test(target) && !names.some((name) => /^(?:p|proxy)$/.test(name));
  return isElsewhere ? "temp" : undefined;
}

/**
 * Creates a rule from a pattern. If the pattern matches a single address, such as "^/?sofa\/?$", uses that address
 * instead, because patterns can't be compared. Hosting panels and guides write such patterns.
 */
function patternRule(pattern: PagePattern, destination: string, code: number): WrittenRule {
  const body = /^\^(.*)\$$/.exec(pattern.text)?.[1]?.replace(/^\\?\/\?|\\?\/\?$/g, "");
  const isSingle =
    body !== undefined &&
    !destination.includes("$") &&
    // Ignore escaped punctuation. An escaped letter has a meaning of its own: "\d" matches any digit.
    !/[.*+?()[\]{}|^$\\]/.test(body.replace(/\\[^a-z\d]/gi, ""));
  if (!isSingle) return { source: pattern.text, destination, code, matching: "regex", pattern };
  return { source: `/${addressIn(body).replace(/^\//, "")}`, destination, code, matching: "exact", pattern };
}

export function parseCloudflareList(text: string, siteUrl?: string): ReadRules {
  const written: WrittenRule[] = [];
  const unreadable: UnreadableLine[] = [];
  const lines = text
    .replace(/^\uFEFF/, "")
    .split("\n")
    .map((line) => line.trim());
  const fields = lines.map(fieldsOf);
  const hosts = new Set(
    [siteUrl ?? "", ...fields.flatMap(([from = "", to = ""]) => [from, to])].map((address) =>
      hostOf(withScheme(address, { mayBeHostAlone: false })),
    ),
  );
  for (const [at, line] of lines.entries()) {
    if (line === "") continue;
    const [source = "", destination = "", code = ""] = fields[at] ?? [];
    if (source.toLowerCase() === "source_url") continue;
    if (!source || !destination) {
      unreadable.push({ line, reason: "A Cloudflare rule needs a source and a target." });
      continue;
    }
    // "about.cfm" is a page, unless another address has a host with that name.
    const mayBeHostAlone = !destination.startsWith("/") || hosts.has(hostOf(withScheme(source)));
    written.push({
      source: withScheme(source, { mayBeHostAlone }),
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
    return { redirects: [], served: [], unreadable: [{ line: headers.join(", "), reason }], siteHost: null };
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

/**
 * Recognizes exports of Rank Math by their columns. Only these can be corrected, because Rank Math imports changes by
 * id.
 */
export function isRankMathExport(headers: readonly string[]): boolean {
  return ["id", "source", "destination", "type"].every((name) => headers.includes(name));
}

/** Returns one entry per row. Null if the row contains no valid rule. */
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
