import { systemRefusal } from "./file-error.js";

type Level = "info" | "warn" | "error";

let isServer = false;

/**
 * Lets this process log to standard output. Only the server may do that, because commands print their results there.
 */
export function logToStandardOutput(): void {
  isServer = true;
}

/** Logs one line that starts with the component's tag, such as "[sessions] lock compromised". */
export function log(tag: string, message: string, level: Level = "info"): void {
  // Replace control characters, because the user's terminal would obey them. They can be in file names and in git's
  // messages.
  const line = `[${tag}] ${message}`.replace(/[^\P{Cc}\t\n]/gu, "\uFFFD");
  if (isServer && level === "info") console.log(line);
  else console.error(line);
}

export function logWarning(tag: string, message: string): void {
  log(tag, message, "warn");
}

/** Logs what failed and why, without the stack, so that users can read the log. */
export function logFailure(tag: string, what: string, error: unknown): void {
  log(tag, `${what}: ${errorMessage(error)}`, "error");
}

/**
 * Returns an error's message. If the system refused something, for example because the disk is full, explains it
 * instead.
 */
export function errorMessage(error: unknown): string {
  return systemRefusal(error) ?? (error instanceof Error ? error.message : String(error));
}
