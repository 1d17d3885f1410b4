import { createHash } from "node:crypto";

/**
 * What a session notes of the prompt that its agent was started with, to tell later whether the card says something else
 * by then. Hooks read and write the record all the time, so it holds no prompt of many pages twice.
 */
export function markOfPrompt(prompt: string): string {
  return `${prompt.length} ${createHash("sha256").update(prompt).digest("base64url").slice(0, 22)}`;
}

/** Whether a text that was put together for the agent ends with that prompt. */
export function endsWithPrompt(text: string, mark: string): boolean {
  const length = Number.parseInt(mark, 10);
  return length > 0 && markOfPrompt(text.slice(-length)) === mark;
}
