/** A piece of an HTML text with its position. */
export type HtmlPiece = { start: number; end: number } & (
  | { kind: "text"; text: string }
  | { kind: "tag"; name: string; isClosing: boolean; attributes: string }
  /** One of the `rawElements`, such as a script. Its content isn't searched for tags. */
  | { kind: "raw"; name: string; attributes: string; content: string }
);

/** The start of a tag or a comment. Any other "<" is an ordinary character. */
const MARK = /<(?=\/?[a-z]|[!?])/gi;
const NAME = /<\/?([a-z][^\s/>]*)/iy;
/** Elements that contain no words for a reader. Not all of them are raw text for a browser. */
const WITHOUT_WORDS = ["script", "style", "svg", "noscript", "title"];
/** Elements whose content a browser doesn't read as HTML. */
export const NO_MARKUP = ["script", "style", "title", "textarea"];

/**
 * Reads an HTML text in one pass, without building a tree. The text may come from anybody: if the search started over
 * at each tag, a malicious text could keep it busy for minutes.
 */
export function* scanHtml(
  html: string,
  rawElements: readonly string[] = WITHOUT_WORDS,
): Generator<HtmlPiece> {
  const endsOfRaw = new Map(rawElements.map((name) => [name, new RegExp(`</${name}(?=[\\s/>])`, "gi")]));
  const lastEnd = html.lastIndexOf(">");
  const findEnd = tagEnds(html);
  for (let at = 0; at < html.length; ) {
    MARK.lastIndex = at;
    const open = MARK.exec(html)?.index ?? html.length;
    if (open > lastEnd) {
      yield { kind: "text", start: at, end: html.length, text: html.slice(at) };
      return;
    }
    if (open > at) yield { kind: "text", start: at, end: open, text: html.slice(at, open) };
    if (html.startsWith("<!--", open)) {
      // Search from the first dashes on, because "<!-->" is a complete comment.
      const end = html.indexOf("-->", open + 2);
      if (end < 0) return;
      at = end + 3;
      continue;
    }
    NAME.lastIndex = open;
    const name = NAME.exec(html)?.[1]?.toLowerCase();
    if (!name) {
      at = html.indexOf(">", open) + 1;
      continue;
    }
    const from = NAME.lastIndex;
    const end = findEnd(from);
    const attributes = html.slice(from, end);
    const isClosing = html[open + 1] === "/";
    at = end + 1;
    const closing = endsOfRaw.get(name);
    if (!closing) {
      yield { kind: "tag", start: open, end: at, name, isClosing, attributes };
    } else if (!isClosing && !attributes.endsWith("/")) {
      closing.lastIndex = at;
      const found = closing.exec(html);
      if (!found) return;
      const content = html.slice(at, found.index);
      at = html.indexOf(">", found.index) + 1 || html.length;
      yield { kind: "raw", start: open, end: at, name, attributes, content };
    }
  }
}

/** Returns a function that finds where a tag ends. Quoted values may contain ">", unless a quote is never closed. */
function tagEnds(html: string): (from: number) => number {
  const special = /"[^"]*"|'[^']*'|>/g;
  let hasSoundQuotes = true;
  return (from) => {
    special.lastIndex = from;
    while (hasSoundQuotes) {
      const found = special.exec(html);
      if (found?.[0] === ">") return found.index;
      if (!found) hasSoundQuotes = false;
    }
    return html.indexOf(">", from);
  };
}

const ATTRIBUTE = /([^\s"'<>/=]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'<>]+)))?/g;

export interface HtmlAttribute {
  /** In lower case. */
  name: string;
  /** As written, with its character references. */
  value: string;
  /** The position of the value in the text that was searched. */
  at: number;
}

export function* eachAttribute(attributes: string): Generator<HtmlAttribute> {
  for (const found of attributes.matchAll(ATTRIBUTE)) {
    const [all, name = "", double, single, bare] = found;
    const value = double ?? single ?? bare ?? "";
    const quote = double === undefined && single === undefined ? 0 : 1;
    yield { name: name.toLowerCase(), value, at: found.index + all.length - quote - value.length };
  }
}

/** Returns the value of a tag's attribute as written. Undefined if there is none. */
export function attributeOf(attributes: string, wanted: string): string | undefined {
  for (const { name, value } of eachAttribute(attributes)) if (name === wanted) return value;
  return undefined;
}
