import { readHtml } from "../html/read-html.js";
import { decodeReferences } from "../html/references.js";
import { outsideText } from "./words.js";

const ANY_TAG = /<[a-z/!?]/i;

/** The words of somebody's HTML, as `outsideText` gives those of a text. */
export function outsideHtml(html: string): string {
  // Services also send texts in which only "<" and the like are written out. Their lines are as they were typed.
  const text = ANY_TAG.test(html) ? readHtml(html).text : decodeReferences(html).trim();
  return outsideText(text);
}
