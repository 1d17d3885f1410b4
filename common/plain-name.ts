/**
 * Whether a word from outside may become one component of a path or an address. It must have no separator and no
 * control character, and must be neither "." nor "..".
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
