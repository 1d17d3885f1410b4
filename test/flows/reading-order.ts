import type { Locator } from "playwright-core";

/** "Upgrade from Basic (₪900) to Premium (₪1,500)." */
export const HEBREW_OFFER = "שדרוג מ-Basic (₪900) ל-Premium (₪1,500).";

/** The prices of that sentence in the order in which a Hebrew reader comes to them. */
export function pricesAsRead(sentence: Locator): Promise<string[]> {
  return sentence.evaluate((element) => {
    const [text] = element.childNodes;
    const leftOf = (price: string) => {
      const range = document.createRange();
      const at = text?.textContent?.indexOf(price) ?? 0;
      if (text) range.setStart(text, at);
      if (text) range.setEnd(text, at + price.length);
      return range.getBoundingClientRect().left;
    };
    return ["900", "1,500"].toSorted((one, other) => leftOf(other) - leftOf(one));
  });
}
