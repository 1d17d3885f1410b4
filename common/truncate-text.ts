import { oneLine } from "./one-line.js";

/** Returns the start of a text, without splitting a character such as an emoji. */
export function cutText(text: string, length: number): string {
  return text.slice(0, length).replace(/[\uD800-\uDBFF]$/, "");
}

/** A text on one line and of at most `length` characters. */
export function truncateText(text: string, length: number): string {
  const line = oneLine(text);
  return line.length > length ? `${line.slice(0, length - 1)}…` : line;
}
