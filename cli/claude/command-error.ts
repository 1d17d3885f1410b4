/** A refusal in words for the person at the terminal. */
export class ClaudeCommandError extends Error {
  override name = "ClaudeCommandError";
}
