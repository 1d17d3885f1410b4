import { readHtml, readHtmlInSteps } from "../html/read-html.js";
import { decodeReferences } from "../html/references.js";
import { outsideText } from "./words.js";

const STYLE = { withoutHidden: true };
const ANY_TAG = /<[a-z/!?]/i;

/** The words of somebody's HTML, as `outsideText` gives those of a text. */
export function outsideHtml(html: string): string {
  return outsideText(ANY_TAG.test(html) ? readHtml(html, STYLE).text : typedText(html));
}

/** The same for whoever has to let others go on meanwhile. */
export function* outsideHtmlInSteps(html: string): Generator<void, string> {
  return outsideText(ANY_TAG.test(html) ? (yield* readHtmlInSteps(html, STYLE)).text : typedText(html));
}

/** Services also send texts in which only "<" and the like are written out. Their lines are as they were typed. */
function typedText(html: string): string {
  return decodeReferences(html).trim();
}
