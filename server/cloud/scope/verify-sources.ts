import type { ScopeDocument } from "../../../common/records/scope.js";

const PAGE_MARKER = /\[page \d+\]/g;
const PAGE_REFERENCE = /\b(?:pp|p|page)\.?\s*\d+/gi;
const NUMBER = /\d+(?:\.\d+)*/;
/** Complete section numbers: "4.2", but not the one within "14.2" or "4.21". */
const WHOLE_NUMBERS = /(?<![\d.])\d+(?:\.\d+)*(?!\d|\.\d)/g;
/** Section numbers at the start of a line or table cell, with or without a word for "section": "Clause 3", "第3条". */
const LINE_NUMBERS =
  /(?:^[ \t#>*_|-]*|\| )(?:§[ \t]?|[\p{L}\p{M}]{1,12}\.?[ \t]?)?(\d+)(?=[.):–\s\p{L}-])/gmu;
const MIN_PHRASE_CHARACTERS = 4;
const EDGE_CHARACTERS = " ,.:;-–—";

/** Checks for each item whether the document contains the section, or the words, that the item refers to. */
export function verifyScopeSources(doc: ScopeDocument, documentText: string): ScopeDocument {
  const isInText = sourceCheck(documentText);
  return { ...doc, items: doc.items.map((item) => ({ ...item, sourceVerified: isInText(item.sourceRef) })) };
}

/** Returns a function that checks a reference. Prepares the text only once. */
function sourceCheck(documentText: string): (sourceRef: string) => boolean {
  const text = documentText.normalize("NFKC").replace(PAGE_MARKER, "");
  const words = normalised(text);
  const numbers = new Set(text.match(WHOLE_NUMBERS));
  const lineNumbers = new Set(Array.from(text.matchAll(LINE_NUMBERS), ([, number]) => number));
  const isFound = (phrase: string) => phrase.length >= MIN_PHRASE_CHARACTERS && words.includes(phrase);

  return (sourceRef) => {
    const reference = sourceRef.normalize("NFKC").replace(PAGE_REFERENCE, "");
    const number = NUMBER.exec(reference)?.[0];
    if (number === undefined) return isFound(phraseOf(reference));
    const phrase = phraseOf(reference.replace(number, "").replace(/^\s*section\b/i, ""));
    if (number.includes(".")) return numbers.has(number) || isFound(phrase);
    if (!/^\s*(?:§\s*|section )?\d/i.test(reference)) return isFound(phraseOf(reference));
    return lineNumbers.has(number) && (phrase.length < MIN_PHRASE_CHARACTERS || words.includes(phrase));
  };
}

function phraseOf(text: string): string {
  const phrase = normalised(text.replace("§", ""));
  let start = 0;
  let end = phrase.length;
  while (start < end && EDGE_CHARACTERS.includes(phrase.charAt(start))) start++;
  while (end > start && EDGE_CHARACTERS.includes(phrase.charAt(end - 1))) end--;
  return phrase.slice(start, end);
}

function normalised(text: string): string {
  return text
    .toLowerCase()
    .replace(/[\s|]+/g, " ")
    .trim();
}
