/** A name or description that has to stay on its line. */
export function flatten(text: string): string {
  return withoutControls(text.replace(/\r\n|\r|\n/g, " "));
}

/** Terminals obey such characters, and with a single NUL git takes a whole document for a binary file. */
function withoutControls(text: string): string {
  return text.replace(/[^\P{Cc}\t]/gu, "");
}

/** A blueprint's technologies, each as the entry of a list. */
export function stackLines(stack: string): string[] {
  return stack
    .split("\n")
    .map((line) => withoutControls(line).trim())
    .filter(Boolean)
    .map((line) => `- ${line}`);
}
