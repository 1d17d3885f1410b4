import { errorMessage } from "../server/lib/log.js";

/** Prints one line of the command's result. Nothing else may go to standard output. */
export function print(line: string): void {
  process.stdout.write(`${line}\n`);
}

export function printError(line: string): void {
  process.stderr.write(`${line}\n`);
}

/**
 * Prints why the command failed. The process then ends by itself, because ending it here would cut off output that a
 * slow reader hasn't read yet.
 */
export function fail(reason: unknown): void {
  printError(errorMessage(reason).split("\n").map(oneLine).join("\n"));
  process.exitCode = 1;
}

/**
 * Replaces control characters and line breaks. Names and titles come from people and agents, and a terminal would obey
 * escape sequences in them.
 */
export function oneLine(text: string): string {
  return text.replace(/[\p{Cc}\p{Zl}\p{Zp}]+/gu, " ");
}
