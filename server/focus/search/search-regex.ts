/*
 * Turns a search query into a regular expression, and refuses patterns that repeat a group with a
 * repetition inside. That check comes before compiling, and both a refusal and a syntax error
 * reach the caller as a SearchQueryError.
 */
import { SearchQueryError } from "../errors.js";
import { escapeRegex } from "./globs.js";
import type { SearchOptions } from "./types.js";

const NESTED =
  "This pattern repeats a group that itself repeats (nested repetition), which can take exponential time without ripgrep. Install ripgrep or simplify the pattern.";

export function buildSearchRegex({ query, regex, caseSensitive, wholeWord }: SearchOptions): RegExp {
  if (regex && hasNestedRepetition(query)) throw new SearchQueryError(NESTED);
  const source = regex ? query : escapeRegex(query);
  try {
    // The group keeps alternatives together: for `a|b`, both word boundaries apply to each side.
    // `matchAll` throws without the `g` flag.
    return new RegExp(wholeWord ? `\\b(?:${source})\\b` : source, caseSensitive ? "g" : "gi");
  } catch (error) {
    throw new SearchQueryError(
      `Invalid regular expression: ${error instanceof Error ? error.message : error}`,
    );
  }
}

const QUANTIFIER = /^(?:[+*]|\{\d+,?\d*\})/;

/**
 * Whether a pattern repeats a group that itself repeats. Such a pattern is refused, because its time may double with
 * each character of the text. The time limit stops other slow patterns.
 */
export function hasNestedRepetition(pattern: string): boolean {
  // One flag per open group, true once something in it repeats.
  const groups: boolean[] = [];
  const markOuter = () => {
    if (groups.length > 0) groups[groups.length - 1] = true;
  };
  for (let at = 0; at < pattern.length; at++) {
    const letter = pattern[at];
    if (letter === "\\") at += 1;
    else if (letter === "[") {
      at += 1;
      while (at < pattern.length && pattern[at] !== "]") at += pattern[at] === "\\" ? 2 : 1;
    } else if (letter === "(") groups.push(false);
    else if (letter === ")") {
      // In `((ab)*c)*`, the inner group closes unmarked but is repeated, which marks the outer
      // one. That one closes marked and repeated, so the result is true.
      const repeats = groups.pop() ?? false;
      const isRepeated = QUANTIFIER.test(pattern.slice(at + 1));
      if (repeats && isRepeated) return true;
      if (repeats || isRepeated) markOuter();
    } else if (letter === "+" || letter === "*" || letter === "{") markOuter();
  }
  return false;
}
