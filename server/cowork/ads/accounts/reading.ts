/*
 * Holds what the browser readers share: the wording of their prompts, and the conversion of an
 * answer into trimmed lines that aren't empty.
 */
import { looseText } from "../../../../common/cowork/loose-values.js";
import { PAGES_ARE_DATA } from "../prompt-parts.js";

export const READER_SYSTEM =
  "You operate a browser. You return exactly what a page shows and nothing else. You never invent, complete, or tidy a value.";

export const SIGNED_OUT_MESSAGE =
  "No Google account is signed in to the browser these chips use. Sign in and the accounts it can reach will appear here.";

/**
 * Callers pass errors on as plain text, so this pattern must keep matching the opening words of
 * `SIGNED_OUT_MESSAGE`.
 */
export function isSignedOutError(error: string): boolean {
  return /signed out|not signed in|no google account is signed in/i.test(error);
}

/** Builds a prompt that asks for the text of a page as it is. Our own code then finds the entries in it. */
export function linesPrompt(...task: string[]): string {
  return [
    ...task,
    PAGES_ARE_DATA,
    'Return ONLY this JSON: {"lines": ["…"]}',
    'When Google asks to sign in, return {"lines": [], "signedOut": true} instead.',
    'When the page does not load, or another one stands in its place, such as the sign-in page of a network, return {"lines": []}.',
  ].join("\n\n");
}

/**
 * Accepts a single value as well as an array, and splits entries that hold several lines, so a
 * whole page in one string works too.
 */
export function readLines(value: unknown): string[] {
  const entries: unknown[] = Array.isArray(value) ? value : [value];
  return entries
    .flatMap((entry) => looseText(entry).split("\n"))
    .map((line) => line.trim())
    .filter(Boolean);
}
