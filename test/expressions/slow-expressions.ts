import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { createContext, Script } from "node:vm";
import { parseAst } from "rolldown/parseAst";
import { isObject } from "../../common/json.js";
import { longTexts } from "./long-texts.js";

export interface FoundExpression {
  file: string;
  expression: RegExp;
}

/** Returns all regular expression literals in the files of a folder, except in tests. */
export function expressionsIn(folder: string): FoundExpression[] {
  return readdirSync(folder, { recursive: true, encoding: "utf8" })
    .filter((name) => /\.ts$/.test(name) && !/\.(?:test|fixture|d)\.ts$/.test(name))
    .sort()
    .flatMap((name) => {
      const file = join(folder, name);
      const found = new Map<string, RegExp>();
      collect(parseAst(readFileSync(file, "utf8"), { lang: "ts" }), found);
      return [...found.values()].map((expression) => ({ file, expression }));
    });
}

function collect(node: unknown, found: Map<string, RegExp>): void {
  if (Array.isArray(node)) for (const entry of node) collect(entry, found);
  if (!isObject(node)) return;
  if (isObject(node.regex)) {
    const { pattern, flags } = node.regex;
    const expression = new RegExp(String(pattern), String(flags));
    found.set(String(expression), expression);
  } else for (const value of Object.values(node)) collect(value, found);
}

const LENGTH = 8_000;
/** An expression that needs less time than this for a text of that length counts as fast. */
const QUICK_MS = 2;
const LIMIT_MS = 4_000;
const TRIES = 2;
const MEASURES = 3;
/**
 * If the text is twice as long, a good expression takes twice as long. One that starts again at each character takes
 * four times as long.
 */
const MAX_GROWTH = 3;

const context = createContext({});
const search = new Script('text.replace(expression, "")');

/** Whether the time that an expression takes grows with the square of the text's length, or worse. */
export function isSlow(expression: RegExp): boolean {
  return longTexts(expression).some((text) => {
    // Some take forever even with a short text.
    for (const length of [LENGTH / 100, LENGTH / 10]) if (timeOf(expression, text(length)) > 200) return true;
    // The first measurement may include other work of this process.
    if (timeOf(expression, text(LENGTH)) < QUICK_MS) return false;
    if (leastTimeOf(expression, text(LENGTH)) < QUICK_MS) return false;
    return Array.from({ length: TRIES }).every(() => {
      const once = leastTimeOf(expression, text(LENGTH));
      return once === LIMIT_MS || leastTimeOf(expression, text(LENGTH * 2)) > once * MAX_GROWTH;
    });
  });
}

function leastTimeOf(expression: RegExp, text: string): number {
  return Math.min(...Array.from({ length: MEASURES }, () => timeOf(expression, text)));
}

/** Measures processor time, because a busy machine doesn't make the expression slow. */
function timeOf(expression: RegExp, text: string): number {
  Object.assign(context, { expression, text });
  const start = process.cpuUsage();
  try {
    search.runInContext(context, { timeout: LIMIT_MS });
  } catch {
    return LIMIT_MS;
  }
  const { user, system } = process.cpuUsage(start);
  return (user + system) / 1_000;
}
