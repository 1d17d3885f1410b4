/** A name or description that has to stay on its line. */
export function flatten(text: string): string {
  return text.replace(/\r\n|\r|\n/g, " ");
}

/** A blueprint's technologies, each as the entry of a list. */
export function stackLines(stack: string): string[] {
  return stack
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean)
    .map((line) => `- ${line}`);
}
