/**
 * What browsers report if they can't load a file of the page, because the server has stopped or was updated in the
 * meantime.
 */
const MISSING_FILE = /dynamically imported module|Importing a module script failed/;

/**
 * Returns a sentence for the user about what went wrong, usually the error's own message. Defaults to `otherwise` if
 * the error has none.
 */
export function errorSentence(error: unknown, otherwise = "Something went wrong."): string {
  const message = error instanceof Error ? error.message : typeof error === "string" ? error : "";
  if (MISSING_FILE.test(message)) {
    return "This part of Plenara could not be loaded. Try again, and reload the page if that doesn't help.";
  }
  return message.trim() || otherwise;
}
