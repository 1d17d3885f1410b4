import { isObject, parseJson, textOf } from "../../../common/json.js";
import { type BugLogRow, dedupeBugsByContent } from "../../agents/memory/bug-rows.js";

/** The limits of one request. A snippet is a short text that the team cloud turns into a memory. */
export const SYNC_BATCH_SIZE = 100;
export const SYNC_BATCH_BYTES = 64 * 1024;

const KINDS: Readonly<Record<string, string>> = {
  "user preferences": "Preference",
  "key learnings": "Learning",
  "do-not-repeat": "Do not repeat",
  "decision log": "Decision",
};

/** Returns the list items below the known headings of a knowledge file, each with its kind. */
export function knowledgeSnippets(text: string): string[] {
  let kind: string | undefined;
  return text.split(/\r?\n/).flatMap((line) => {
    const heading = /^##\s+(.*)$/.exec(line)?.[1];
    if (heading !== undefined) {
      const name = heading.trim().toLowerCase();
      kind = Object.hasOwn(KINDS, name) ? KINDS[name] : undefined;
      return [];
    }
    const point = /^[-*] (.*)$/.exec(line)?.[1]?.trim();
    return kind && point && !point.startsWith("<!--") ? [`${kind}: ${point}`] : [];
  });
}

const trimmed = (value: unknown) => textOf(value).trim();

/** Returns a text about each bug, starting with the newest one. */
export function bugLogSnippets(rows: readonly BugLogRow[]): string[] {
  return rows.toReversed().flatMap((row) => {
    const bug = trimmed(row.error_message);
    if (!bug) return [];
    const [cause, fix] = [trimmed(row.root_cause) || "unknown", trimmed(row.fix) || "unknown"];
    return [`The bug was: ${bug}. Root cause: ${cause}. Fix: ${fix}.`];
  });
}

const HEADINGS = ["time", "hh:mm", "date", "timestamp"];
const MIN_CHARACTERS = 8;

/**
 * Returns what agents wrote into a work log. Leaves out the lines that hooks wrote, unless `includeActivityLog` is set.
 */
export function memoryLogSnippets(
  text: string,
  { includeActivityLog = false } = {},
): { snippets: string[]; telemetry: number } {
  let telemetry = 0;
  const snippets = text.split(/\r?\n/).flatMap((line) => {
    if (!line.trim().startsWith("|")) return [];
    const cells = line
      .trim()
      .replace(/^\||\|$/g, "")
      .split("|")
      .map((cell) => cell.trim());
    const filled = cells.filter((cell) => !/^(?:-*|—|–)$/.test(cell));
    if (cells.length < 2 || filled.length === 0 || HEADINGS.includes((cells[0] ?? "").toLowerCase()))
      return [];
    const snippet = filled.join(" — ");
    if (snippet.replace(/\s/g, "").length < MIN_CHARACTERS) return [];
    if (!isTelemetry(cells[1] ?? "")) return [snippet];
    telemetry += 1;
    return includeActivityLog ? [snippet] : [];
  });
  return { snippets, telemetry };
}

function isTelemetry(cell: string): boolean {
  return (
    /^session end:/i.test(cell) ||
    /^\d+ (?:edits|writes) across \d+ files/.test(cell) ||
    /^(?:Created|Edited) (?:\S*\/\S*|\S+\.[A-Za-z0-9]{1,6})$/.test(cell)
  );
}

/** Returns the text of an agent's memory file. Null if it is personal or empty. */
export function memoryFileSnippet(fileName: string, text: string): string | null {
  const match = /^---\r?\n([\s\S]*?)\r?\n---\r?\n?/.exec(text);
  const body = text.slice(match?.[0].length ?? 0).trim();
  const facts = new Map(
    (match?.[1] ?? "").split(/\r?\n/).flatMap((line) => {
      const [, key, value] = /^\s*([\w-]+):\s*(.*)$/.exec(line) ?? [];
      return key ? [[key, (value ?? "").trim().replace(/^(["'])(.*)\1$/, "$2")]] : [];
    }),
  );
  const type = facts.get("type") || "memory";
  if (!body || facts.get("personal") === "true" || type === "user" || type === "feedback") return null;
  const name = facts.get("name") || fileName.replace(/\.md$/, "");
  const description = facts.get("description");
  return `Memory (${type}) ${name}${description ? `: ${description}` : ""}\n\n${body}`;
}

export function bugRowsOf(text: string): BugLogRow[] {
  const log = parseJson(text);
  return isObject(log) && Array.isArray(log.bugs) ? log.bugs.filter(isObject) : [];
}

export function dedupedBugs(text: string): { bugs: BugLogRow[]; raw: number; collapsed: number } {
  const rows = bugRowsOf(text);
  const { bugs, removed } = dedupeBugsByContent(rows);
  return { bugs, raw: rows.length, collapsed: removed };
}

/** Puts as many snippets into each request as the limits allow. A snippet that is too large gets its own request. */
export function batchSnippets(snippets: readonly string[]): string[][] {
  const batches: string[][] = [];
  let bytes = 0;
  for (const snippet of snippets) {
    const size = Buffer.byteLength(snippet);
    const batch = batches.at(-1);
    if (!batch || batch.length >= SYNC_BATCH_SIZE || bytes + size > SYNC_BATCH_BYTES) {
      batches.push([snippet]);
      bytes = size;
    } else {
      batch.push(snippet);
      bytes += size;
    }
  }
  return batches;
}
