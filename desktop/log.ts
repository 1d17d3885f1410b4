import { appendFileSync, mkdirSync } from "node:fs";
import { dirname } from "node:path";
import { getDesktopLogPath } from "../server/store/paths.js";

/**
 * Writes a line to the desktop application's log. Apart from message boxes, the application has no other way to report
 * something, because nobody reads its standard error. Synchronous, because the process may be about to end.
 */
export function desktopLog(message: string): void {
  const path = getDesktopLogPath();
  try {
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    appendFileSync(path, `[${new Date().toISOString()}] ${message}\n`, { mode: 0o600 });
  } catch {
    // A log that can't be written must not stop the program.
  }
}
