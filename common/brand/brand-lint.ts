import { brandName, type OrgBrand } from "../org-brand.js";
import { type BrandFinding, lintEmailHtml } from "./email-lint.js";

interface LintOptions {
  orgBrand: Readonly<OrgBrand>;
  surface?: "document" | "email";
}

const MAX_SENTENCES = 4;
const MAX_LINES = 5;
const MIN_LABEL_LINES = 3;

/** Finds where a text breaks the organization's writing rules, from top to bottom. */
export function lintDocumentText(
  text: string,
  { orgBrand, surface = "document" }: LintOptions,
): BrandFinding[] {
  const lines = text.split(/\r\n|\n|\r/);
  const findings = [
    ...findInLines(lines, "no-em-dash", (line) => line.includes("\u2014"), EM_DASH),
    ...misnamedCompany(lines, orgBrand),
    ...wrongFounding(lines, orgBrand),
    ...labelRuns(lines),
    ...longParagraphs(lines),
    ...(surface === "email" ? [...lintEmailHtml(text), ...mailColors(text)] : []),
  ];
  return findings.sort((a, b) => a.line - b.line);
}

/** Lists each broken rule once, with the number of its findings, such as "no-em-dash x2". */
export function summarizeFindings(findings: readonly BrandFinding[]): string {
  const counts = new Map<string, number>();
  for (const { rule } of findings) counts.set(rule, (counts.get(rule) ?? 0) + 1);
  return [...counts].map(([rule, count]) => `${rule} x${count}`).join(", ");
}

const EM_DASH = "Em dash. Use a comma, a colon, or a full stop.";

function findInLines(
  lines: readonly string[],
  rule: string,
  isWrong: (line: string) => boolean,
  detail: string,
): BrandFinding[] {
  return lines.flatMap((line, index) => (isWrong(line) ? [{ rule, line: index + 1, detail }] : []));
}

/**
 * Finds the short name where the full company name is required. It is fine on a line that also has the full name, and
 * in possessives, addresses and file names. A name in front of a full stop isn't found either, because it could be part
 * of an address or file name.
 */
function misnamedCompany(lines: readonly string[], brand: Readonly<OrgBrand>): BrandFinding[] {
  const companyName = brand.companyName.trim();
  const shortName = brandName(brand);
  if (!companyName || !shortName || companyName === shortName) return [];
  const part = String.raw`['’\p{L}\p{N}_.\-/]`;
  const alone = new RegExp(`(?<!${part})${escapeRegExp(shortName)}(?!${part})`, "u");
  const wanted = [companyName, brand.nameNote].filter(Boolean).join(", ");
  const isWrong = (line: string) => alone.test(line) && !line.includes(companyName);
  return findInLines(lines, "company-name", isWrong, `Company name must be written ${wanted}.`);
}

/** Finds a founding year that is one too late, because agents like to count from the first full year. */
function wrongFounding(lines: readonly string[], { foundedYear }: Readonly<OrgBrand>): BrandFinding[] {
  if (!foundedYear) return [];
  const next = foundedYear + 1;
  const wrong = new RegExp(String.raw`since\s+${next}(?!\d)`, "i");
  return findInLines(lines, "founded", (line) => wrong.test(line), `Founded ${foundedYear}, not ${next}.`);
}

const LIST_LINE = /^\s*(?:[-*+]|\d+\.)\s/;
const TABLE_LINE = /^\s*\|/;
const HEADING_LINE = /^\s*#{1,6}\s/;
const FENCE_LINE = /^\s*```/;
const LABEL_LINE = /^\s*\*{0,2}\p{Lu}[\p{L}\s]{1,28}\*{0,2}:\s*\S/u;

function labelRuns(lines: readonly string[]): BrandFinding[] {
  const findings: BrandFinding[] = [];
  let length = 0;
  for (const [index, line] of lines.entries()) {
    const isLabel = LABEL_LINE.test(line) && !LIST_LINE.test(line) && !TABLE_LINE.test(line);
    length = isLabel ? length + 1 : 0;
    if (length !== MIN_LABEL_LINES) continue;
    const detail = "Three or more label: value lines. Structured data belongs in a table.";
    findings.push({ rule: "table-not-prose", line: index + 2 - MIN_LABEL_LINES, detail });
  }
  return findings;
}

function longParagraphs(lines: readonly string[]): BrandFinding[] {
  return paragraphs(lines).flatMap(({ line, text }) => {
    const sentences = countSentences(text.join(" "));
    const tooMany = `${sentences} sentences in one paragraph. The guide says 2 to 4.`;
    const tooLong = `${text.length} lines with no break. Split it or add a heading.`;
    return [
      ...(sentences > MAX_SENTENCES ? [{ rule: "paragraph-length", line, detail: tooMany }] : []),
      ...(text.length > MAX_LINES ? [{ rule: "wall-of-text", line, detail: tooLong }] : []),
    ];
  });
}

interface Paragraph {
  /** The number of the paragraph's first line, counted from 1. */
  line: number;
  text: string[];
}

function paragraphs(lines: readonly string[]): Paragraph[] {
  const found: Paragraph[] = [];
  let current: Paragraph | null = null;
  let isCode = false;
  for (const [index, line] of lines.entries()) {
    const isFence = FENCE_LINE.test(line);
    if (isFence) isCode = !isCode;
    const isBreak = [LIST_LINE, TABLE_LINE, HEADING_LINE].some((pattern) => pattern.test(line));
    if (isFence || isCode || isBreak || !line.trim()) {
      current = null;
      continue;
    }
    if (!current) {
      current = { line: index + 1, text: [] };
      found.push(current);
    }
    current.text.push(line);
  }
  return found;
}

const ABBREVIATION = /\b(?:e\.g|i\.e|etc|vs|mr|mrs|dr|no)\./gi;

function countSentences(paragraph: string): number {
  const plain = paragraph.replace(ABBREVIATION, "").replace(/(?<=\d)\.(?=\d)/g, "");
  return plain.match(/[.!?](?=\s|$)/g)?.length ?? 0;
}

/** Finds coloured backgrounds, which mail clients remove, and white text, which nobody can read without them. */
function mailColors(html: string): BrandFinding[] {
  const fills = html.matchAll(/\bbackground(?:-color)?\s*:\s*#([0-9a-f]+)/gi);
  const hasFill = [...fills].some(([, color = ""]) => !/^(?:f{3}|f{6})$/i.test(color));
  const hasWhiteText = /(?<![\w-])color\s*:\s*(?:#f{3}(?:f{3})?|white)(?![\w-])/i.test(html);
  const noFill = "Coloured background fill. Mail clients strip it; carry branding in borders and text.";
  const noWhite = "White text. With the fill stripped it lands white on white.";
  return [
    ...(hasFill ? [{ rule: "email-no-fill", line: 0, detail: noFill }] : []),
    ...(hasWhiteText ? [{ rule: "email-no-white-text", line: 0, detail: noWhite }] : []),
  ];
}

function escapeRegExp(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|/]/g, "\\$&");
}
