import { Autolink, type MarkdownConfig, parser, Strikethrough } from "@lezer/markdown";

const WEB_ADDRESS = /(?<![\p{L}\p{N}])(https?:\/\/|www\.)[^\s<]+/iuy;

/** `Autolink` leaves out "http://localhost:3000" and "HTTPS://", and cuts "www.a.test?b=c" before its query. */
const WebAddress: MarkdownConfig = {
  parseInline: [
    {
      name: "WebAddress",
      before: "Autolink",
      parse(context, next, at) {
        // Each character of a note comes by here.
        if (!"hHwW".includes(String.fromCharCode(next))) return -1;
        WEB_ADDRESS.lastIndex = at - context.offset;
        const [found = "", start = ""] = WEB_ADDRESS.exec(context.text) ?? [];
        if (!found) return -1;
        const address = withoutSentence(context.hasOpenLink ? found.replace(/\].*/, "") : found);
        if (address.length <= start.length) return -1;
        return context.addElement(context.elt("URL", at, at + address.length));
      },
    },
  ],
};

/** The full stop after an address belongs to the sentence, and so does a bracket that began before it. */
function withoutSentence(address: string): string {
  let unopened = address.split(")").length - address.split("(").length;
  let length = address.length;
  for (; length > 0; length -= 1) {
    const last = address.charAt(length - 1);
    if (last === ")" && unopened > 0) unopened -= 1;
    else if (!"?!.,:;*_~'\"".includes(last)) break;
  }
  return address.slice(0, length);
}

/** The Markdown of notes. A line of dashes is a line of dashes, also right below a text. */
export const noteParser = parser.configure([
  Strikethrough,
  Autolink,
  WebAddress,
  { remove: ["SetextHeading"] },
]);

export type NoteNode = ReturnType<typeof noteParser.parse>["topNode"];

/** Nobody writes deeper, but a pasted line of ">" could, and a page with thousands of levels stands still. */
export const MAX_DEPTH = 40;

/** Where the words of a heading, an emphasis, a code or a link lie: between its first two marks. */
export function wordsOf(node: NoteNode): { from: number; to: number } {
  const [first, second] = node.firstChild ? node.getChildren(node.firstChild.name) : [];
  return { from: first?.to ?? node.from, to: second?.from ?? node.to };
}

/** Null for brackets that lead nowhere: "[x] done". */
export function addressOf(link: NoteNode): NoteNode | null {
  const last = link.getChildren("URL").at(-1);
  return last && last.from > wordsOf(link).to ? last : null;
}
