import { errorMessage } from "../server/lib/log.js";

/** One line of the command's answer. Standard output carries nothing else. */
export function print(line: string): void {
  process.stdout.write(`${line}\n`);
}

export function printError(line: string): void {
  process.stderr.write(`${line}\n`);
}

/**
 * Says why the command failed. The process then ends by itself: ending it here would cut off output that a
 * slow reader has not taken yet.
 */
export function fail(reason: unknown): void {
  printError(errorMessage(reason).split("\n").map(oneLine).join("\n"));
  process.exitCode = 1;
}

/** Names, titles and activities come from people and agents; a terminal would obey what they hold. */
export function oneLine(text: string): string {
  return text.replace(/[\p{Cc}\p{Zl}\p{Zp}]+/gu, " ");
}
