import { readStored, recordOf, writeStored } from "../../shell/stored.js";

/** How many files of a session keep their line. */
const MAX_FILES = 100;

const keyOf = (sessionId: string) => `voxbury:focusLines:${sessionId}`;

/** Returns the line where the caret was when the user left the file. Undefined if they never opened it. */
export function leftLine(sessionId: string, path: string): number | undefined {
  const lines = recordOf(readStored(keyOf(sessionId)));
  const line = Object.hasOwn(lines, path) ? lines[path] : undefined;
  return typeof line === "number" ? line : undefined;
}

export function keepLine(sessionId: string, path: string, line: number): void {
  if (leftLine(sessionId, path) === line) return;
  const others = Object.entries(recordOf(readStored(keyOf(sessionId)))).filter(([other]) => other !== path);
  const lines = [...others, [path, line]].slice(-MAX_FILES);
  writeStored(keyOf(sessionId), JSON.stringify(Object.fromEntries(lines)));
}
