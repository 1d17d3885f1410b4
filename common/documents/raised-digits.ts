/** Converts digits to superscript, as a person sees them: "$49⁹⁹" isn't a price of 4,999, and "$49¹" isn't 491. */
export function raisedDigits(text: string): string {
  return text.replace(/\d/g, (digit) => "⁰¹²³⁴⁵⁶⁷⁸⁹"[Number(digit)] ?? digit);
}
