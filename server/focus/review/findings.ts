import { isObject, parseJson } from "../../../common/json.js";

/** A reviewer's comment on the lines that it quotes. */
export interface Finding {
  path: string;
  quote: string;
  comment: string;
  suggestion?: string;
}

const MAX_REVIEW_FINDINGS = 20;
/** The start of a JSON list of objects. Quoted code rarely looks like this. */
const LIST_START = /\[\s*\{\s*"/g;
const MAX_STARTS = 200;

/** Parses a reviewer's reply, which may have text around its list. Throws if there is no list. */
export function parseReviewFindings(reply: string): { findings: Finding[]; skipped: number } {
  const list = findList(reply);
  if (!list) throw new Error("The reviewer's reply held no JSON list of findings");
  const findings = list.flatMap(toFinding).slice(0, MAX_REVIEW_FINDINGS);
  return { findings, skipped: list.length - findings.length };
}

/**
 * Finds the list in a reply. An empty list only counts if there is no other, and if it is on its own line, because a
 * reply may mention code like `items[]`.
 */
function findList(reply: string): unknown[] | null {
  const fenced = [...reply.matchAll(/```(?:json)?[ \t]*\r?\n([\s\S]*?)```/g)].map(([, content]) => content);
  const whole = [reply, ...fenced].map((text = "") => parseJson(text.trim()));
  return (
    whole.find(isListOfObjects) ?? findListInText(reply) ?? (/^[ \t]*\[\s*\][ \t]*$/m.test(reply) ? [] : null)
  );
}

function isListOfObjects(value: unknown): value is unknown[] {
  return Array.isArray(value) && value.some(isObject);
}

function findListInText(reply: string): unknown[] | null {
  let starts = 0;
  for (const { index } of reply.matchAll(LIST_START)) {
    if (++starts > MAX_STARTS) return null;
    const list = parseJson(reply.slice(index, endOfList(reply, index)));
    if (isListOfObjects(list)) return list;
  }
  return null;
}

/**
 * Returns the index after the bracket that closes the one at `start`. Returns the end of the text if it isn't closed.
 */
function endOfList(text: string, start: number): number {
  let depth = 0;
  let isQuoted = false;
  for (let at = start; at < text.length; at++) {
    const letter = text[at];
    if (letter === "\\") at++;
    else if (letter === '"') isQuoted = !isQuoted;
    else if (isQuoted) continue;
    else if (letter === "[") depth++;
    else if (letter === "]" && --depth === 0) return at + 1;
  }
  return text.length;
}

function toFinding(element: unknown): Finding[] {
  if (!isObject(element)) return [];
  const { path, quote, comment, suggestion } = element;
  if (!isFilled(path) || !isFilled(quote) || !isFilled(comment)) return [];
  if (suggestion !== undefined && typeof suggestion !== "string") return [];
  const more = suggestion === undefined ? {} : { suggestion };
  return [{ path: path.trim(), quote, comment: comment.trim(), ...more }];
}

function isFilled(value: unknown): value is string {
  return typeof value === "string" && value.trim() !== "";
}
