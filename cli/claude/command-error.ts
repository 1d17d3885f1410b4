/** A refusal with a message for the user at the terminal. */
export class ClaudeCommandError extends Error {
  override name = "ClaudeCommandError";
}
