/** Control characters, line separators, and marks that turn the direction of the text around them. */
const DECEPTIVE = /[\p{Cc}\p{Zl}\p{Zp}\u061C\u200E\u200F\u202A-\u202E\u2066-\u2069]/gu;

/** A folder's name or a setting's key as one line that shows what it is. Ordinary names stay as they are. */
export function displayText(text: string): string {
  return text.replace(DECEPTIVE, "\uFFFD");
}
