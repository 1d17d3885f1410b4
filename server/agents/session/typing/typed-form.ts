const PASTE_BEGINS = "\u001b[200~";
const PASTE_ENDS = "\u001b[201~";

/** Returns a prompt without control characters, because in a terminal they would end the paste and press keys. */
export function cleanPrompt(prompt: string): string {
  return prompt.replace(/\r\n?/g, "\n").replace(/[\u0000-\u0008\u000b-\u001f\u007f-\u009f]/g, "");
}

/**
 * Returns the keys that type a prompt. A command is typed, so that the agent recognises it. Everything else is pasted
 * at once.
 */
export function typedForm(cleaned: string): string {
  // Put a space before "!", because in an empty box it starts a line for the shell, even in pasted text.
  if (cleaned.startsWith("!")) return typedForm(` ${cleaned}`);
  // Add a space, because after a backslash Enter would start a new line.
  if (cleaned.endsWith("\\")) return typedForm(`${cleaned} `);
  if (!cleaned.startsWith("/") || cleaned.includes("\n")) return PASTE_BEGINS + cleaned + PASTE_ENDS;
  // Replace tabs, because the agent would try to complete the word before them.
  return cleaned.replaceAll("\t", " ");
}
