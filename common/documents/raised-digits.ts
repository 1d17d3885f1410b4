/** Digits that stand above the line, as a person sees them: "$49⁹⁹" is no price of 4,999, nor is "$49¹" one of 491. */
export function raisedDigits(text: string): string {
  return text.replace(/\d/g, (digit) => "⁰¹²³⁴⁵⁶⁷⁸⁹"[Number(digit)] ?? digit);
}
