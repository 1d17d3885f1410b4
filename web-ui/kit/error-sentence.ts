/** What went wrong in words: the server's own sentence, where it sent one. */
export function errorSentence(error: unknown, otherwise = "Something went wrong."): string {
  const message = error instanceof Error ? error.message : typeof error === "string" ? error : "";
  return message.trim() || otherwise;
}
