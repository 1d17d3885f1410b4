/**
 * Returns the letter of a key in lower case, wherever it is on the user's keyboard. Other alphabets and the Option key
 * of a Mac change what the key writes. Then this returns its letter on an English keyboard.
 */
export function letterOf({ key, code }: Pick<KeyboardEvent, "key" | "code">): string {
  return (/^[a-z]$/i.test(key) ? key : code.replace("Key", "")).toLowerCase();
}
