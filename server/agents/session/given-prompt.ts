import { createHash } from "node:crypto";

/**
 * Returns a checksum of the prompt that an agent was started with, to find out later whether the card's prompt has
 * changed. The session's record doesn't contain the prompt itself, because hooks read and write the record all the
 * time.
 */
export function promptChecksum(prompt: string): string {
  return `${prompt.length} ${createHash("sha256").update(prompt).digest("base64url").slice(0, 22)}`;
}

/** Checks whether a text that was composed for the agent ends with the prompt that has this checksum. */
export function endsWithPrompt(text: string, mark: string): boolean {
  const length = Number.parseInt(mark, 10);
  return length > 0 && promptChecksum(text.slice(-length)) === mark;
}
