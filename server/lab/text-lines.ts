/** Puts a name or description on a single line, without control characters. */
export function flatten(text: string): string {
  return withoutControls(text.replace(/\r\n|\r|\n/g, " "));
}

/**
 * Removes control characters except tabs. Terminals would execute them, and a single NUL makes git treat the whole
 * document as binary.
 */
function withoutControls(text: string): string {
  return text.replace(/[^\P{Cc}\t]/gu, "");
}

/** Returns a blueprint's technologies as list items. */
export function stackLines(stack: string): string[] {
  return stack
    .split("\n")
    .map((line) => withoutControls(line).trim())
    .filter(Boolean)
    .map((line) => `- ${line}`);
}
