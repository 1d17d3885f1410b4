import type { PagePattern } from "./rule.js";

let areTried = true;

/**
 * Patterns are texts of strangers, and one that is made to harm can run for ever. A thread that was held up by one is
 * ended, and the next leaves them all: then nobody can tell for which pages they are.
 */
export function leavePatterns(): void {
  areTried = false;
}

/** What Apache reads otherwise than we would: "!" for all other pages, and the single bytes of an umlaut. */
const OTHER_DIALECT = /^!|\[:|\\[AEGHKQRXZhxz]/;

/** Null for one that can't be tried. */
export function tryablePattern(text: string, { ignoresCase = false } = {}): RegExp | null {
  const body = text.replace(/^\(\?i\)/, "");
  if (!areTried || OTHER_DIALECT.test(body)) return null;
  try {
    return new RegExp(body, ignoresCase || body !== text ? "i" : "");
  } catch {
    return null;
  }
}

/** What each page of the pattern begins with, in small letters; empty where that can be anything. */
export function beginningOf({ text, isRewrite }: PagePattern): string {
  if (!text.startsWith("^") || text.includes("|")) return "";
  const body = isRewrite ? text.replace(/^\^(?:\\?\/\?)?/, "/") : text.slice(1);
  const plain = /^(?:[^\\.*+?()[\]{}|^$]|\\[^a-z\d])*/i.exec(body)?.[0] ?? "";
  // The last sign may be there or not.
  const isSure = !/^[*+?{]/.test(body.slice(plain.length));
  return (isSure ? plain : plain.replace(/\\?.$/s, "")).replace(/\\(.)/g, "$1").toLowerCase();
}
