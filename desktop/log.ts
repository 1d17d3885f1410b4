import { appendFileSync, mkdirSync } from "node:fs";
import { dirname } from "node:path";
import { getDesktopLogPath } from "../server/store/paths.js";

/**
 * The desktop's only way to tell what happened, apart from its boxes: nobody looks at its standard error. At once, since
 * the process may be about to end; there are a few lines for each start.
 */
export function desktopLog(message: string): void {
  const path = getDesktopLogPath();
  try {
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    appendFileSync(path, `[${new Date().toISOString()}] ${message}\n`, { mode: 0o600 });
  } catch {
    // A log that can't be written must not keep anybody from working.
  }
}
