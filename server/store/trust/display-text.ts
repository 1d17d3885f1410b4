/** Control characters, line separators, and characters that change the direction of the text around them. */
const DECEPTIVE = /[\p{Cc}\p{Zl}\p{Zp}\u061C\u200E\u200F\u202A-\u202E\u2066-\u2069]/gu;

/**
 * Returns a folder's name or a setting's key as a single line that can't mislead the user. Ordinary names stay as they
 * are.
 */
export function displayText(text: string): string {
  return text.replace(DECEPTIVE, "\uFFFD");
}
