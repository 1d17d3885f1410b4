import { escapeHtml } from "../escape-html.js";
import { numberedCharacter } from "../html/references.js";
import { withoutEnd } from "../without-end.js";
import { readableBoxes, WINGDINGS_BOXES } from "./boxes.js";
import { raisedDigits } from "./raised-digits.js";

/** Text that was deleted while changes were tracked, the codes of fields such as page numbers, and the places of pictures. */
const NOT_IN_PRINT = /<(?:w:(?:delText|delInstrText|instrText)|wp\w*:\w+)\b[^<>]*>[^<]*/g;
/** What nobody sees there, from how it begins to where it ends. */
const UNSEEN: readonly (readonly [RegExp, RegExp])[] = [
  // Text boxes stand there twice, for older versions of Word as well.
  [/<mc:Fallback><w:pict\b[^<>]*>/, /<\/mc:Fallback>/],
  // What was deleted or moved away. Without an end, such a mark is about a paragraph's own end alone.
  [/<w:(?:del|moveFrom)\s[^<>]*[^<>/]>/, /<\/w:(?:del|moveFrom)>/],
  // How a text looked before.
  [/<w:rPrChange\s[^<>]*[^<>/]>/, /<\/w:rPrChange>/],
  // Hidden text, or the hidden end of a paragraph.
  [/<w:vanish\/>/, /<\/w:(?:r|pPr|sdtPr)>/],
];
const TAG = /<[^<>]*>/g;
const LINE_END = /^<(?:w:(?:br|cr)(?:\s[^<>]*)?\/|\/w:p\s*)>$/;
const ROW_END = /^<\/w:tr\s*>$/;
const TAB = /^<w:tab\s*\/>$/;
const HYPHEN = /^<w:noBreakHyphen\b/;
const CELL = /^<w:tc[\s>]/;
const CELL_WIDTH = /^<w:gridSpan\s[^<>]*w:val=["'](\d+)/;
const CELL_END = /^<\/w:tc\s*>$/;
const MAX_COLUMNS = 63;
const HAS_WORDS = /[^\s|]/;

const RUN = /^<w:r[\s>]/;
const STRUCK = /^<w:d?strike\b/;
const TEXT = /^<\/?w:t(?:\s[^/]*)?>$/;
const RAISED = /^<w:vertAlign\s[^<>]*superscript/;
const RAISED_TEXT = /<\^([^<]*)<\^/g;
const NEEDLESS_MARKS = /~~([ \t]*)~~/g;

const FOOTNOTE = /^<w:footnoteReference\s[^<>]*w:id=["'](\d+)/;
const FOOTNOTE_ID = /^[^<>]*w:id=["'](\d+)/;

const SYMBOL = /^<w:sym\s/;
/** Word may write F0 before the number of a sign. */
const SIGN = /\sw:char=["'](?:F0)?([0-9A-F]{2})["']/i;
const SIGN_FONT = /\sw:font=["'](Wingdings(?: 2)?|Symbol)["']/i;
/** One that is the same in each font. */
const PLAIN_SIGN = /\sw:char=["']((?!F0|00)[0-9A-F]{4})["']/i;
/** By the fonts in small letters: ticked and empty boxes, and what says how a number is meant. */
const SIGNS: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  wingdings: WINGDINGS_BOXES,
  "wingdings 2": { "52": "☑", "50": "☑", "54": "☒", "53": "☒", "4F": "☒", A3: "☐" },
  symbol: { A3: "≤", B3: "≥", B1: "±", B4: "×", B9: "≠", BB: "≈", "2D": "−", B0: "°" },
};

const FORM_FIELD = /^<(\/?)w:(checkBox|ddList|default|checked|result|listEntry)\b/;
const VALUE = /\sw:val=(["'])(.*?)\1/;
const IS_OFF = /^(?:0|false|off)$/;

const REFERENCE = /&(?:#x([0-9a-f]+)|#(\d+)|(amp|lt|gt|quot|apos));/gi;
const NAMED: Readonly<Record<string, string>> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

/**
 * The text of a Word document, from its `word/document.xml`: a line for each paragraph, and for each row of a table. A
 * cell ends with " | ", also an empty one, since a mark means nothing without its column. What is struck out stands
 * between "~~": in a contract, it is what was not ordered. A footnote stands where its number would, since it may hold the
 * condition of a price.
 */
export function wordText(xml: string, footnotes = ""): string {
  const notes = new Map<string | undefined, string>();
  for (const note of footnotes.split("<w:footnote ")) notes.set(FOOTNOTE_ID.exec(note)?.[1], note);
  /** Of the cells around this place: how many columns each one takes. */
  const widths: number[] = [];
  const textOfFormField = formFieldReader();
  let isStruck = false;
  let isRaised = false;
  const textOfTag = (tag: string): string => {
    if (RUN.test(tag)) isStruck = isRaised = false;
    if (RAISED.test(tag)) isRaised = true;
    if (STRUCK.test(tag)) isStruck ||= !IS_OFF.test(VALUE.exec(tag)?.[2] ?? "");
    if (TEXT.test(tag)) return (isRaised ? "<^" : "") + (isStruck ? "~~" : "");
    if (LINE_END.test(tag)) return "\n";
    // A table within a cell is no end of the row around it.
    if (ROW_END.test(tag)) return widths.length > 0 ? "\n" : "\r";
    if (TAB.test(tag)) return "\t";
    if (HYPHEN.test(tag)) return "-";
    if (SYMBOL.test(tag)) return signOf(tag);
    const [, noteId = ""] = FOOTNOTE.exec(tag) ?? [];
    const note = notes.get(noteId);
    // Once, or a file could name a long one a million times.
    if (notes.delete(noteId) && note)
      return ` [footnote: ${escapeHtml(wordText(`<w:footnote ${note}`).replaceAll("\n", " "))}]`;
    if (CELL.test(tag)) widths.push(1);
    const width = CELL_WIDTH.exec(tag)?.[1];
    if (width !== undefined) widths.splice(-1, 1, Math.min(Number(width), MAX_COLUMNS));
    // Of all signs, this one alone can't be left in the text by now.
    return CELL_END.test(tag) ? "<".repeat(widths.pop() ?? 1) : textOfFormField(tag);
  };
  const text = withoutUnseen(xml)
    .replace(NOT_IN_PRINT, "")
    .replace(TAG, textOfTag)
    .replace(RAISED_TEXT, (_, raised: string) => raisedDigits(raised))
    .replace(NEEDLESS_MARKS, "$1");
  return readableBoxes(text)
    .split("<")
    .map((part, at) => withoutEnd(at > 0 ? part.replace(/^[ \t\n]+/, "") : part, " \t\n"))
    .join(" | ")
    .replace(REFERENCE, decode)
    .split(/[\r\n]/)
    .flatMap((line) => (HAS_WORDS.test(line) ? line.trim() : []))
    .join("\n");
}

function withoutUnseen(xml: string): string {
  let seen = xml;
  for (const [begin, end] of UNSEEN) {
    const [first = "", ...others] = seen.split(begin);
    seen = first + others.map((part) => part.slice(Math.max(part.search(end), 0))).join("");
  }
  return seen;
}

function signOf(tag: string): string {
  const plain = PLAIN_SIGN.exec(tag)?.[1];
  if (plain) return numberedCharacter(plain) ?? "";
  const font = SIGN_FONT.exec(tag)?.[1]?.toLowerCase() ?? "";
  return SIGNS[font]?.[SIGN.exec(tag)?.[1]?.toUpperCase() ?? ""] ?? "";
}

/**
 * Fields of Word's older forms have no text. Tags alone say whether a box is ticked and what was chosen from a list: by now,
 * or else from the beginning.
 */
function formFieldReader(): (tag: string) => string {
  let states: Record<string, string> = {};
  let entries: string[] = [];
  return (tag) => {
    const [, end, part] = FORM_FIELD.exec(tag) ?? [];
    if (!part) return "";
    const { default: first = "0", checked = first, result = first } = states;
    if (end)
      return part === "checkBox" ? (IS_OFF.test(checked) ? "☐" : "☑") : (entries[Number(result)] ?? "");
    const value = VALUE.exec(tag)?.[2] ?? "1";
    if (part === "listEntry") entries.push(value);
    else if (part === "checkBox" || part === "ddList") [states, entries] = [{}, []];
    else states[part] = value;
    return "";
  };
}

function decode(reference: string, hexadecimal?: string, decimal?: string, name?: string): string {
  if (name !== undefined) return NAMED[name] ?? reference;
  return numberedCharacter(hexadecimal, decimal) ?? reference;
}
