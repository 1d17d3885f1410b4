/**
 * Whether a word from outside may become one component of a path or an address:
 * no separator, no control character, and neither of the two names that lead elsewhere.
 */
export function isPlainName(word: unknown): word is string {
  return (
    typeof word === "string" &&
    word !== "" &&
    word !== "." &&
    word !== ".." &&
    !/[/\\\u0000-\u001f\u007f-\u009f]/.test(word)
  );
}
