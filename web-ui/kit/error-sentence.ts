/**
 * What browsers report if they can't load a file of the page, because the server has stopped or was updated in the
 * meantime.
 */
const MISSING_FILE = /dynamically imported module|Importing a module script failed/;

/** Returns what went wrong: the server's own sentence if it sent one, else `otherwise`. */
export function errorSentence(error: unknown, otherwise = "Something went wrong."): string {
  const message = error instanceof Error ? error.message : typeof error === "string" ? error : "";
  if (MISSING_FILE.test(message)) {
    return "This part of Plenara could not be loaded. Try again, and reload the page if that doesn't help.";
  }
  return message.trim() || otherwise;
}
