import { readHtml, readHtmlInSteps } from "../html/read-html.js";
import { decodeReferences } from "../html/references.js";
import { outsideText } from "./words.js";

const STYLE = { withoutHidden: true };
const ANY_TAG = /<[a-z/!?]/i;

/** Returns the words of an HTML text by people outside the team, without hidden parts and invisible characters. */
export function outsideHtml(html: string): string {
  return outsideText(ANY_TAG.test(html) ? readHtml(html, STYLE).text : typedText(html));
}

/** Like `outsideHtml`, but in steps, so that the caller can do other work in between. */
export function* outsideHtmlInSteps(html: string): Generator<void, string> {
  return outsideText(ANY_TAG.test(html) ? (yield* readHtmlInSteps(html, STYLE)).text : typedText(html));
}

/**
 * Reads plain text in which only characters such as "<" are escaped, because some services send that. Keeps its line
 * breaks.
 */
function typedText(html: string): string {
  return decodeReferences(html).trim();
}
