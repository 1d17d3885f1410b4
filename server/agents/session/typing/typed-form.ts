const PASTE_BEGINS = "\u001b[200~";
const PASTE_ENDS = "\u001b[201~";

/** A prompt as it may go to a terminal: control characters would end the paste and press keys. */
export function cleanPrompt(prompt: string): string {
  return prompt.replace(/\r\n?/g, "\n").replace(/[\u0000-\u0008\u000b-\u001f\u007f-\u009f]/g, "");
}

/** A command is typed, so that the agent knows it for one; all else is pasted in one piece. */
export function typedForm(cleaned: string): string {
  // In an empty box that sign begins a line for the shell, also in a pasted text.
  if (cleaned.startsWith("!")) return typedForm(` ${cleaned}`);
  // Behind that sign, Enter would begin a new line.
  if (cleaned.endsWith("\\")) return typedForm(`${cleaned} `);
  if (!cleaned.startsWith("/") || cleaned.includes("\n")) return PASTE_BEGINS + cleaned + PASTE_ENDS;
  // Typed, a tab would ask the agent to complete the word.
  return cleaned.replaceAll("\t", " ");
}
