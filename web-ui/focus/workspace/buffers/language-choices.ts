import { readStored, recordOf, writeStored } from "../../../shell/stored.js";

const keyOf = (sessionId: string) => `voxbury:focusLang:${sessionId}`;

/**
 * Returns the language that the user chose for a file. Null for plain text. Undefined if the language should be
 * detected.
 */
export function chosenLanguage(sessionId: string, path: string): string | null | undefined {
  const choices = recordOf(readStored(keyOf(sessionId)));
  const choice = Object.hasOwn(choices, path) ? choices[path] : undefined;
  return choice === null || typeof choice === "string" ? choice : undefined;
}

export function chooseLanguage(sessionId: string, path: string, language: string | null): void {
  const choices = new Map(Object.entries(recordOf(readStored(keyOf(sessionId)))));
  choices.set(path, language);
  writeStored(keyOf(sessionId), JSON.stringify(Object.fromEntries(choices)));
}
