import { Autolink, type MarkdownConfig, parser, Strikethrough } from "@lezer/markdown";

const WEB_ADDRESS = /(?<![\p{L}\p{N}])(https?:\/\/|www\.)[^\s<]+/iuy;

/**
 * Finds web addresses, because `Autolink` doesn't find "http://localhost:3000" or "HTTPS://", and cuts off the query of
 * "www.a.test?b=c".
 */
const WebAddress: MarkdownConfig = {
  parseInline: [
    {
      name: "WebAddress",
      before: "Autolink",
      parse(context, next, at) {
        // A quick check first, because this runs for each character of a note.
        if (!"hHwW".includes(String.fromCharCode(next))) return -1;
        WEB_ADDRESS.lastIndex = at - context.offset;
        const [found = "", start = ""] = WEB_ADDRESS.exec(context.text) ?? [];
        if (!found) return -1;
        const address = trimSentenceEnd(context.hasOpenLink ? found.replace(/\].*/, "") : found);
        if (address.length <= start.length) return -1;
        return context.addElement(context.elt("URL", at, at + address.length));
      },
    },
  ],
};

/**
 * Removes punctuation that belongs to the sentence around an address, such as a full stop at the end, or a closing
 * bracket that was opened before the address.
 */
function trimSentenceEnd(address: string): string {
  let unopened = address.split(")").length - address.split("(").length;
  let length = address.length;
  for (; length > 0; length -= 1) {
    const last = address.charAt(length - 1);
    if (last === ")" && unopened > 0) unopened -= 1;
    else if (!"?!.,:;*_~'\"".includes(last)) break;
  }
  return address.slice(0, length);
}

/**
 * The Markdown of notes. A line of dashes is always shown as it is. In other Markdown, it turns the text above it into
 * a heading.
 */
export const noteParser = parser.configure([
  Strikethrough,
  Autolink,
  WebAddress,
  { remove: ["SetextHeading"] },
]);

export type NoteNode = ReturnType<typeof noteParser.parse>["topNode"];

/** Nobody nests deeper than this, but users may paste a long line of ">". Thousands of levels would freeze the page. */
export const MAX_DEPTH = 40;

/** Returns the range of the text in a heading, emphasis, code or link: between its first two marks, such as "**". */
export function wordsOf(node: NoteNode): { from: number; to: number } {
  const [first, second] = node.firstChild ? node.getChildren(node.firstChild.name) : [];
  return { from: first?.to ?? node.from, to: second?.from ?? node.to };
}

/** Returns a link's address. Null for brackets without one, as in "[x] done". */
export function addressOf(link: NoteNode): NoteNode | null {
  const last = link.getChildren("URL").at(-1);
  return last && last.from > wordsOf(link).to ? last : null;
}
