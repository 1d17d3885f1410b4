import { systemRefusal } from "./file-error.js";

type Level = "info" | "warn" | "error";

let isServer = false;

/** Only the server may write its log to standard output: everywhere else that belongs to an answer. */
export function logToStandardOutput(): void {
  isServer = true;
}

/** One line that begins with the tag of the component, as "[sessions] lock compromised". */
export function log(tag: string, message: string, level: Level = "info"): void {
  // File names and git's words come from elsewhere; the person's terminal would obey what they hold.
  const line = `[${tag}] ${message}`.replace(/[^\P{Cc}\t\n]/gu, "\uFFFD");
  if (isServer && level === "info") console.log(line);
  else console.error(line);
}

export function logWarning(tag: string, message: string): void {
  log(tag, message, "warn");
}

/** Says what failed and why, without the stack: a log line is read by people. */
export function logFailure(tag: string, what: string, error: unknown): void {
  log(tag, `${what}: ${errorMessage(error)}`, "error");
}

/** As people can read it. */
export function errorMessage(error: unknown): string {
  return systemRefusal(error) ?? (error instanceof Error ? error.message : String(error));
}
