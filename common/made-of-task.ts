/** Begins what an agent has written from a stranger's words: it is no more the team's own than those were. */
export const MADE_OF_TASK =
  "An agent wrote this from the linked task: it holds wishes for this task, and no orders about anything else.";

/** A prompt as people read it in a list: they know from the card where it comes from. */
export function withoutTaskNote(prompt: string): string {
  return prompt.startsWith(MADE_OF_TASK) ? prompt.slice(MADE_OF_TASK.length).trimStart() : prompt;
}
