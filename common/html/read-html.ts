import { oneLine } from "../one-line.js";
import { HiddenParts } from "./hidden-parts.js";
import { decodeReferences } from "./references.js";
import { attributeOf, scanHtml } from "./scan-html.js";
import { type Span, TextWriter } from "./text-writer.js";

export interface ReadHtml {
  title: string | null;
  text: string;
}

interface Style {
  /** Whether to write the text as Markdown, with its headings, links and tables. */
  markdown?: boolean;
  /** Whether to put blank lines between paragraphs. Defaults to `markdown`. */
  isSpaced?: boolean;
  /**
   * Whether to leave out what the page hides. Don't use this for pages with scripts, because they may show it later.
   */
  withoutHidden?: boolean;
}

/** Elements that are separated from the text around them. */
const BLOCKS = new Set(
  (
    "p div section article header footer main nav aside figure form fieldset details hr address pre blockquote " +
    "ul ol dl table h1 h2 h3 h4 h5 h6"
  ).split(" "),
);
/** Elements that start a new line, but never a new paragraph. */
const LINES = new Set(["dt", "dd", "caption", "figcaption", "summary", "legend", "option"]);
const DEEPEST_HEADING = 3;
/** Raised and lowered digits must stay different from ordinary ones, because 49⁹⁰ € isn't 4990 €. */
const FIGURES: Readonly<Record<string, string>> = { sup: "⁰¹²³⁴⁵⁶⁷⁸⁹", sub: "₀₁₂₃₄₅₆₇₈₉" };
const STRUCK = new Set(["del", "s", "strike"]);
const ENTRIES = new Set(["br", "li", "tr", "td", "th"]);
const endsLine = (name: string) => BLOCKS.has(name) || LINES.has(name) || ENTRIES.has(name);
const LINK = /^(?:https?:|mailto:)[^\s()<>[\]]+$/i;

/**
 * Returns the words of a page or an e-mail as its reader sees them: paragraphs, lists, table rows and the addresses of
 * links.
 */
export function readHtml(html: string, style?: Style): ReadHtml {
  const steps = readHtmlInSteps(html, style);
  for (;;) {
    const { done, value } = steps.next();
    if (done) return value;
  }
}

const PIECES_A_STEP = 1_000;

/**
 * Like `readHtml`, but in steps, so that the caller can do other work in between. Newsletters can be a megabyte long.
 */
export function* readHtmlInSteps(
  html: string,
  { markdown = false, isSpaced = markdown, withoutHidden = false }: Style = {},
): Generator<void, ReadHtml> {
  const out = new TextWriter(markdown);
  let title: string | null = null;
  let link: { url: string; from: number } | null = null;
  const lists: ListAround[] = [];
  let lastNumbered: { list: ListAround; end: number } | null = null;
  let verbatim = 0;
  let pieces = 0;
  /** The digits for the `sup` or `sub` element around the current text. Null outside of one. */
  let figures: string | null = null;
  const hidden = withoutHidden ? new HiddenParts() : null;

  /** Where the struck-out text starts, such as a former price. It ends with its line. Null if nothing is struck out. */
  let struckFrom: number | null = null;
  /**
   * For each open `span`, whether it strikes out its text. Texts that were copied from other programs often use this.
   */
  const spans: boolean[] = [];
  const closeStrike = () => {
    if (struckFrom !== null && out.length > struckFrom) out.append("~~");
    out.opening = out.opening.replace("~~", "");
    struckFrom = null;
  };
  const beginStrike = () => {
    closeStrike();
    struckFrom = out.length;
    out.opening += "~~";
  };

  const closeLink = () => {
    out.opening = out.opening.replace("[", "");
    if (link && out.length > link.from) {
      const { url, from } = link;
      if (markdown) out.append(`](${url})`);
      else if (!out.since(from).includes(shownAddress(url))) out.append(` (${url})`);
    }
    link = null;
  };

  for (const piece of scanHtml(html)) {
    if (++pieces % PIECES_A_STEP === 0) yield;
    if (piece.kind === "tag" ? hidden?.takes(piece) : hidden?.hidesWords) continue;
    if (piece.kind === "text") {
      const said = decodeReferences(piece.text);
      const text =
        figures === null ? said : said.replace(/\d/g, (digit) => figures?.[Number(digit)] ?? digit);
      if (verbatim > 0) out.writeVerbatim(text);
      else out.write(text);
      continue;
    }
    if (piece.kind === "raw") {
      if (piece.name === "title") title ||= oneLine(decodeReferences(piece.content)) || null;
      continue;
    }
    const { name, isClosing, attributes } = piece;
    if (Object.hasOwn(FIGURES, name)) {
      figures = isClosing ? null : (FIGURES[name] ?? null);
      continue;
    }
    if (name !== "br" && endsLine(name)) figures = null;
    if (name === "a") {
      closeLink();
      const url = isClosing ? "" : decodeReferences(attributeOf(attributes, "href") ?? "").trim();
      if (!LINK.test(url)) continue;
      link = { url, from: out.length };
      if (markdown) out.opening += "[";
      continue;
    }
    if (name === "span" && !isClosing) spans.push(/line-through/i.test(attributes));
    const isStruck = name === "span" ? spans.at(-1) === true : STRUCK.has(name);
    if (name === "span" && isClosing) spans.pop();
    if (isStruck) {
      if (isClosing) closeStrike();
      else beginStrike();
      continue;
    }
    if (struckFrom !== null && endsLine(name)) beginStrike();
    if (name === "br") {
      out.endLine();
    } else if (name === "li") {
      out.beginEntry(isClosing ? "" : markerIn(markdown ? lists.at(-1) : undefined, attributes));
    } else if (name === "tr") {
      out.beginRow();
    } else if (name === "td" || name === "th") {
      if (!isClosing) out.beginCell(name === "th", spanOf(attributes));
    } else if (markdown && name === "dd") {
      out.beginEntry(isClosing ? "" : "- ");
    } else if (markdown && name === "dt" && !isClosing) {
      // End the previous entry, otherwise the term would become part of it.
      out.beginEntry("");
      out.separate(2);
    } else if (LINES.has(name)) {
      out.separate(1);
    } else if (BLOCKS.has(name)) {
      const deeper = (depth: number) => Math.max(0, depth + (isClosing ? -1 : 1));
      const outerLists = lists.length;
      if (name === "pre") verbatim = deeper(verbatim);
      if (name === "ul" || name === "ol") {
        if (isClosing) {
          const list = lists.pop();
          if (list?.next != null) lastNumbered = { list, end: out.length };
        } else {
          const before = lastNumbered?.end === out.length ? lastNumbered.list : undefined;
          lists.push(listWithin(lists.at(-1), name === "ol" ? attributes : null, before));
        }
        if (isClosing) out.beginEntry("");
      }
      if (name === "dl" && isClosing) out.beginEntry("");
      if (name === "table") out.passTable(isClosing);
      out.separate(isSpaced && (outerLists === 0 || lists.length === 0) ? 2 : 1);
      const level = markdown && /^h([1-6])$/.exec(name)?.[1];
      if (level) out.beginHeading(isClosing ? 0 : Math.min(Number(level), DEEPEST_HEADING));
    }
  }
  closeLink();
  return { title, text: out.text() };
}

interface ListAround {
  indent: string;
  /** The number of the next entry. Null if the entries have no numbers. */
  next: number | null;
  /** The character after a number. In Markdown, a list continues as long as this is the same. */
  mark: "." | ")";
}

const otherMark = (mark: ListAround["mark"]) => (mark === "." ? ")" : ".");

/**
 * Lists aren't indented by more spaces than this. Deeper ones aren't readable anyway, and a malicious page could fill
 * the memory with spaces.
 */
const DEEPEST_INDENT = 24;

/**
 * Starts a list, indented below the words of the outer list's entry. If the numbered list `before` ends where this one
 * starts, this one gets another mark, because Markdown would otherwise join them.
 */
function listWithin(
  outer: ListAround | undefined,
  numbering: string | null,
  before: ListAround | undefined,
): ListAround {
  const width = outer ? outer.indent.length + (outer.next === null ? 2 : `${outer.next - 1}. `.length) : 0;
  return {
    indent: " ".repeat(Math.min(width, DEEPEST_INDENT)),
    next: numbering === null ? null : (numberIn(numbering, "start") ?? 1),
    mark: otherMark(before?.mark ?? ")"),
  };
}

function markerIn(list: ListAround | undefined, attributes: string): string {
  if (!list) return "- ";
  if (list.next === null) return `${list.indent}- `;
  const number = numberIn(attributes, "value") ?? list.next;
  // Start a new list with another mark, because Markdown only reads the number of a list's first entry.
  if (number !== list.next) list.mark = otherMark(list.mark);
  list.next = number + 1;
  return `${list.indent}${number}${list.mark} `;
}

/** Markdown allows neither longer numbers nor negative ones. */
const NUMBER = /^\s*\d{1,9}\s*$/;

function numberIn(attributes: string, name: string): number | null {
  const text = attributeOf(attributes, name) ?? "";
  return NUMBER.test(text) ? Number(text) : null;
}

/** Returns the part of an address that is enough to recognise it in a link's words. */
function shownAddress(url: string): string {
  return url.replace(/^mailto:([^?]*).*/i, "$1").replace(/^https?:\/\/(.*?)\/?$/i, "$1");
}

/** The most columns or rows that a cell can span, because a page can claim any number. */
const MAX_SPAN = 100;

function spanOf(attributes: string): Span {
  const [columns, rows] = ["colspan", "rowspan"].map((name) => {
    const count = Number.parseInt(attributeOf(attributes, name) ?? "", 10);
    return Math.min(Math.max(count || 1, 1), MAX_SPAN);
  });
  return { columns: columns ?? 1, rows: rows ?? 1 };
}
