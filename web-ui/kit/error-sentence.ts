/** What the browsers say when a file of the page can't be had: the server is gone, or has been updated meanwhile. */
const MISSING_FILE = /dynamically imported module|Importing a module script failed/;

/** What went wrong in words: the server's own sentence, where it sent one. */
export function errorSentence(error: unknown, otherwise = "Something went wrong."): string {
  const message = error instanceof Error ? error.message : typeof error === "string" ? error : "";
  if (MISSING_FILE.test(message)) {
    return "This part of Plenara could not be loaded. Try again, and reload the page if that doesn't help.";
  }
  return message.trim() || otherwise;
}
