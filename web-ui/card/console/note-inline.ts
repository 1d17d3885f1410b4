/** A stretch of text that means something. Parts lie within each other or apart. */
export interface InlinePart {
  name: string;
  from: number;
  to: number;
  /** The words of code and links, the address itself, the sign of a list. */
  text?: string;
}

/** Signs that may begin or end emphasis. They are used up from the inside. */
interface Signs {
  char: string;
  from: number;
  to: number;
  length: number;
  opens: boolean;
  closes: boolean;
}

interface Bracket {
  at: number;
  /** How many signs and parts there were before it. */
  signs: number;
  parts: number;
  isPicture: boolean;
}

const INTERESTING = /[\\`*_~[\]]|(?<![\p{L}\p{N}])(?:https?:\/\/|www\.|mailto:)|@/giu;
const ADDRESS = /[^\s<]+/y;
const MAIL_NAME = /[\p{L}\p{N}._+-]+$/u;
const MAX_MAIL_NAME = 64;
const MAIL_HOST = /@[\p{L}\p{N}-]+(?:\.[\p{L}\p{N}-]+)+/uy;
/** What follows a link's words: its address, and perhaps a title. */
const TARGET =
  /\([ \t]*(<[^<>\n]*>|[^\s()<][^\s()]*(?:\([^\s()]*\)[^\s()]*)*)(?:[ \t\n]+(?:"[^"]*"|'[^']*'))?[ \t]*\)/y;

export function parseInline(text: string): InlinePart[] {
  const parts: InlinePart[] = [];
  const signs: Signs[] = [];
  const brackets: Bracket[] = [];
  /** Lengths of backticks that nothing closes any more. */
  const unclosed = new Set<number>();
  let at = 0;
  while (at < text.length) {
    INTERESTING.lastIndex = at;
    const found = INTERESTING.exec(text);
    if (!found) break;
    const [word] = found;
    const from = found.index;
    at = from + word.length;
    switch (word) {
      case "\\":
        at += 1;
        break;
      case "`":
        at = readCode(text, from, unclosed, parts);
        break;
      case "*":
      case "_":
      case "~": {
        at = endOfRun(text, from);
        const length = at - from;
        if (word === "~" && length !== 2) break;
        signs.push({ char: word, from, to: at, length, ...sidesOf(text, from, at) });
        break;
      }
      case "[": {
        const isPicture = text[from - 1] === "!" && text[from - 2] !== "\\";
        brackets.push({ at: from, signs: signs.length, parts: parts.length, isPicture });
        break;
      }
      case "]": {
        const bracket = brackets.pop();
        const end = bracket && !bracket.isPicture ? readLink(text, bracket, from, parts, signs) : 0;
        // A link can't hold another one.
        if (end) brackets.length = 0;
        at = end || at;
        break;
      }
      case "@": {
        const mail = mailAround(text, parts.at(-1)?.to ?? 0, from);
        if (!mail) break;
        parts.push(mail);
        // Signs in a name are letters.
        while ((signs.at(-1)?.from ?? -1) >= mail.from) signs.pop();
        at = mail.to;
        break;
      }
      default: {
        const to = endOfAddress(text, from);
        if (to <= at) break;
        parts.push({ name: "URL", from, to, text: text.slice(from, to) });
        at = to;
      }
    }
  }
  joinSigns(signs, parts);
  return parts;
}

function endOfRun(text: string, from: number): number {
  let end = from;
  while (text[end] === text[from]) end += 1;
  return end;
}

/** Whether signs can begin or end emphasis is told by what stands around them. */
function sidesOf(text: string, from: number, to: number) {
  const before = text[from - 1] ?? " ";
  const after = text[to] ?? " ";
  const isBlank = (one: string) => /\s/.test(one);
  const isSign = (one: string) => /[\p{P}\p{S}]/u.test(one);
  const left = !isBlank(after) && (!isSign(after) || isBlank(before) || isSign(before));
  const right = !isBlank(before) && (!isSign(before) || isBlank(after) || isSign(after));
  if (text[from] !== "_") return { opens: left, closes: right };
  // Names such as some_long_name stay whole.
  return { opens: left && (!right || isSign(before)), closes: right && (!left || isSign(after)) };
}

/** Returns where to read on. */
function readCode(text: string, from: number, unclosed: Set<number>, parts: InlinePart[]): number {
  const start = endOfRun(text, from);
  const length = start - from;
  if (unclosed.has(length)) return start;
  for (let at = text.indexOf("`", start); at !== -1; ) {
    const to = endOfRun(text, at);
    if (to - at === length) {
      parts.push({ name: "InlineCode", from, to, text: text.slice(start, at) });
      parts.push({ name: "CodeMark", from, to: start }, { name: "CodeMark", from: at, to });
      return to;
    }
    at = text.indexOf("`", to);
  }
  unclosed.add(length);
  return start;
}

/** Returns where the link ends; 0 if it is none. */
function readLink(text: string, bracket: Bracket, closing: number, parts: InlinePart[], signs: Signs[]) {
  TARGET.lastIndex = closing + 1;
  const target = TARGET.exec(text);
  if (!target) return 0;
  const [whole, address = ""] = target;
  const to = closing + 1 + whole.length;
  const inner = parts.splice(bracket.parts).filter(({ name }) => name !== "URL");
  parts.push(...inner);
  joinSigns(signs.splice(bracket.signs), parts);
  const addressAt = text.indexOf(address, closing + 2);
  const words = text.slice(bracket.at + 1, closing);
  parts.push(
    { name: "Link", from: bracket.at, to, text: words },
    { name: "LinkMark", from: bracket.at, to: bracket.at + 1 },
    { name: "LinkMark", from: closing, to: closing + 2 },
    { name: "URL", from: addressAt, to: addressAt + address.length, text: address.replace(/^<|>$/g, "") },
    { name: "LinkMark", from: addressAt + address.length, to },
  );
  return to;
}

/** Of an address that stands there by itself. The full stop after it belongs to the sentence. */
function endOfAddress(text: string, from: number): number {
  ADDRESS.lastIndex = from;
  const address = ADDRESS.exec(text)?.[0] ?? "";
  let unopened = address.split(")").length - address.split("(").length;
  let length = address.length;
  for (; length > 0; length -= 1) {
    const last = address.charAt(length - 1);
    if (last === ")" && unopened > 0) unopened -= 1;
    else if (!"?!.,:;*_~'\"".includes(last)) break;
  }
  return from + length;
}

/** `begin`: what lies before it is taken. */
function mailAround(text: string, begin: number, at: number): InlinePart | null {
  const name = MAIL_NAME.exec(text.slice(Math.max(begin, at - MAX_MAIL_NAME), at))?.[0];
  MAIL_HOST.lastIndex = at;
  const host = MAIL_HOST.exec(text)?.[0];
  if (!name || !host) return null;
  return { name: "URL", from: at - name.length, to: at + host.length, text: name + host };
}

/** Finds what belongs together, from the inside: `**a *b* c**`. */
function joinSigns(signs: readonly Signs[], parts: InlinePart[]): void {
  const open: Signs[] = [];
  for (const closer of signs) {
    while (closer.closes && closer.to > closer.from) {
      const at = open.findLastIndex((opener) => belongTogether(opener, closer));
      const opener = open[at];
      if (!opener) break;
      const length = Math.min(2, opener.to - opener.from, closer.to - closer.from);
      opener.to -= length;
      const from = opener.to;
      const to = closer.from + length;
      const [name, mark] = nameOf(closer.char, length);
      parts.push(
        { name, from, to, text: closer.char },
        { name: mark, from, to: from + length },
        { name: mark, from: closer.from, to },
      );
      closer.from = to;
      open.length = opener.to > opener.from ? at + 1 : at;
    }
    if (closer.opens && closer.to > closer.from) open.push(closer);
  }
}

function belongTogether(opener: Signs, closer: Signs): boolean {
  if (opener.char !== closer.char) return false;
  // Of signs that could do both, three belong to nobody: `*a**b*`.
  const isEither = opener.closes || closer.opens;
  const isOdd =
    (opener.length + closer.length) % 3 === 0 && (opener.length % 3 !== 0 || closer.length % 3 !== 0);
  return closer.char === "~" || !isEither || !isOdd;
}

function nameOf(char: string, length: number): [name: string, mark: string] {
  if (char === "~") return ["Strikethrough", "StrikethroughMark"];
  return [length === 2 ? "StrongEmphasis" : "Emphasis", "EmphasisMark"];
}
