/*
 * Stores the names that users give a session's shells, and finds numbers for new shells.
 */
import { MAX_SHELLS } from "../../../common/records/focus-session.js";
import { readStored, recordOf, writeStored } from "../../shell/stored.js";

export type ShellNames = Readonly<Record<number, string>>;

export const MAX_SHELL_NAME = 40;
const numbers: readonly number[] = Array.from({ length: MAX_SHELLS }, (_, at) => at + 1);
const keyOf = (sessionId: string) => `focus:shellNames:${sessionId}`;

export function readShellNames(sessionId: string): ShellNames {
  const stored = recordOf(readStored(keyOf(sessionId)));
  const names: Record<number, string> = {};
  // Looks up only the valid numbers, so other stored keys are dropped, as are blank names.
  for (const n of numbers) {
    const name = stored[n];
    if (typeof name === "string" && name.trim() !== "") names[n] = name;
  }
  return names;
}

export function writeShellNames(sessionId: string, names: ShellNames): void {
  writeStored(keyOf(sessionId), JSON.stringify(names));
}

/** Returns the first free number. Null if all are taken. */
export function nextShellNumber(taken: readonly number[]): number | null {
  // With 1 and 3 taken, the result is 2, so the number of a closed shell is reused.
  return numbers.find((n) => !taken.includes(n)) ?? null;
}
