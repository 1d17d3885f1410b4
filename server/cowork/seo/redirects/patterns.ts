import type { PagePattern } from "./rule.js";

let areTried = true;

/**
 * Makes this thread ignore all patterns. Called if another thread got stuck on one, because a stranger's pattern may
 * run forever.
 */
export function ignorePatterns(): void {
  areTried = false;
}

/**
 * Syntax that Apache reads differently than JavaScript, such as "!" for "all other pages", or single bytes of an
 * umlaut.
 */
const OTHER_DIALECT = /^!|\[:|\\[AEGHKQRXZhxz]/;

/** Returns the pattern as a regular expression. Null if it can't be tried. */
export function tryablePattern(text: string, { ignoresCase = false } = {}): RegExp | null {
  const body = text.replace(/^\(\?i\)/, "");
  if (!areTried || OTHER_DIALECT.test(body)) return null;
  try {
    return new RegExp(body, ignoresCase || body !== text ? "i" : "");
  } catch {
    return null;
  }
}

/** Returns the text with which all pages of the pattern begin, in lower case. Empty if they can begin with anything. */
export function beginningOf({ text, isRewrite }: PagePattern): string {
  if (!text.startsWith("^") || text.includes("|")) return "";
  const body = isRewrite ? text.replace(/^\^(?:\\?\/\?)?/, "/") : text.slice(1);
  const plain = /^(?:[^\\.*+?()[\]{}|^$]|\\[^a-z\d])*/i.exec(body)?.[0] ?? "";
  // If a quantifier follows, drop the last character, because it may be optional.
  const isSure = !/^[*+?{]/.test(body.slice(plain.length));
  return (isSure ? plain : plain.replace(/\\?.$/s, "")).replace(/\\(.)/g, "$1").toLowerCase();
}
