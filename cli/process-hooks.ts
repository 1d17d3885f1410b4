import { surviveClosedOutputs } from "../server/boot/closed-outputs.js";
import { logWarning } from "../server/lib/log.js";
import { fail } from "./output.js";

let isService = false;

/** Call this in programs that run for hours, because an error in one task must not end the others. */
export function surviveErrors(): void {
  isService = true;
}

/**
 * Reports errors that no other code has caught. Set `isSilent` for a command that prints nothing. Its outputs then
 * aren't opened, which would take Node a while.
 */
export function installProcessHooks({ isSilent = false } = {}): void {
  if (!isSilent) surviveClosedOutputs();
  process.on("uncaughtException", (error) => reportEscaped("uncaughtException", error));
  process.on("unhandledRejection", (reason) => reportEscaped("unhandledRejection", reason));
}

function reportEscaped(kind: string, error: unknown): void {
  if (isService) logWarning(kind, stackOf(error));
  else fail(error);
}

function stackOf(error: unknown): string {
  return error instanceof Error ? (error.stack ?? error.message) : String(error);
}
