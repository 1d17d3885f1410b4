import { type InlinePart, parseInline } from "./note-inline.js";

/**
 * The Markdown of notes, as a tree over the text. The editor shows a note in its own style while it is typed, so each
 * mark has its place, and a long note has to be read within a key press. What Markdown knows beyond this stays text.
 */
export interface NoteNode extends InlinePart {
  children: NoteNode[];
}

/** A line without what its quotes and lists put before it. */
interface Line {
  text: string;
  /** Where the text begins in the note. */
  from: number;
}

const FENCE = /^ {0,3}(`{3,}(?=[^`]*$)|~{3,})/;
const HEADING = /^( {0,3})(#{1,6})(?:[ \t]+|$)/;
const CLOSING_MARK = /(?:^|[ \t]+)(#+)[ \t]*$/;
const RULE = /^ {0,3}([-*_])(?:[ \t]*\1){2,}[ \t]*$/;
const QUOTE = /^( {0,3})>[ \t]?/;
const ITEM = /^( {0,3})([-+*]|\d{1,9}[.)])(?:([ \t]+)|$)/;
/** In the middle of a paragraph, a number is a number, and a sign without words a sign. */
const INTERRUPTING_ITEM = /^ {0,3}(?:[-+*]|1[.)])[ \t]+\S/;
/** Nobody writes deeper, but a pasted line of ">" could. */
const MAX_DEPTH = 20;

export function parseNote(text: string): NoteNode {
  let from = 0;
  const lines = text.split("\n").map((line) => {
    const start = from;
    from += line.length + 1;
    return { text: line, from: start };
  });
  return { name: "Document", from: 0, to: text.length, children: parseBlocks(lines) };
}

function parseBlocks(lines: readonly Line[], depth = 0): NoteNode[] {
  const blocks: NoteNode[] = [];
  let at = 0;
  for (let line = lines[at]; line; line = lines[at]) {
    if (line.text.trim()) {
      const { block, used } = readBlock(line, lines.slice(at), depth);
      blocks.push(block);
      at += used;
    } else {
      at += 1;
    }
  }
  return blocks;
}

function readBlock(first: Line, lines: readonly Line[], depth: number): { block: NoteNode; used: number } {
  const fence = FENCE.exec(first.text)?.[1];
  if (fence) return readFence(lines, fence);
  if (HEADING.test(first.text)) return { block: readHeading(first), used: 1 };
  if (RULE.test(first.text)) return { block: paragraphOf([first]), used: 1 };
  if (depth < MAX_DEPTH && QUOTE.test(first.text)) return readQuote(lines, depth + 1);
  if (depth < MAX_DEPTH && ITEM.test(first.text)) return readList(lines, depth + 1);
  const end = lines.findIndex((line, index) => index > 0 && endsParagraph(line));
  const own = end === -1 ? lines : lines.slice(0, end);
  return { block: paragraphOf(own), used: own.length };
}

function endsParagraph({ text }: Line): boolean {
  const starts = [FENCE, HEADING, RULE, QUOTE, INTERRUPTING_ITEM];
  return !text.trim() || starts.some((start) => start.test(text));
}

function readFence(lines: readonly Line[], fence: string) {
  const closing = new RegExp(`^ {0,3}${fence[0]}{${fence.length},}[ \\t]*$`);
  const end = lines.findIndex(({ text }, index) => index > 0 && closing.test(text));
  const code = lines.slice(1, end === -1 ? undefined : end);
  const used = end === -1 ? lines.length : end + 1;
  const text = code.map((line) => line.text).join("\n");
  return { block: { name: "FencedCode", ...placeOf(lines.slice(0, used)), text, children: [] }, used };
}

function readHeading(line: Line): NoteNode {
  const [start = "", indent = "", mark = ""] = HEADING.exec(line.text) ?? [];
  const words = line.text.slice(start.length);
  const closing = CLOSING_MARK.exec(words);
  const content = closing ? words.slice(0, closing.index) : words.trimEnd();
  const from = line.from + indent.length;
  const to = line.from + line.text.length;
  const children = [
    markAt("HeaderMark", from, mark.length),
    ...inlineOf([{ text: content, from: line.from + start.length }]),
  ];
  if (closing?.[1]) {
    const closingAt = line.from + start.length + words.lastIndexOf(closing[1]);
    children.push(markAt("HeaderMark", closingAt, closing[1].length));
  }
  return { name: `ATXHeading${mark.length}`, from, to, children };
}

function readQuote(lines: readonly Line[], depth: number) {
  const marks: NoteNode[] = [];
  const inner: Line[] = [];
  for (const line of lines) {
    const found = QUOTE.exec(line.text);
    if (found) marks.push(markAt("QuoteMark", line.from + (found[1]?.length ?? 0), 1));
    else if (!goesOn(inner, line)) break;
    inner.push(found ? cut(line, found[0].length) : line);
  }
  const children = [...marks, ...parseBlocks(inner, depth)];
  return { block: { name: "Blockquote", ...placeOf(inner, marks[0]), children }, used: inner.length };
}

/** Who writes on in the next line means the same paragraph, also without repeating the mark. */
function goesOn(before: readonly Line[], line: Line): boolean {
  const last = before.at(-1);
  const isParagraph = !!last?.text.trim() && !FENCE.test(last.text) && !HEADING.test(last.text);
  return isParagraph && !endsParagraph(line) && !ITEM.test(line.text);
}

function readList(lines: readonly Line[], depth: number) {
  const kind = kindOfItem(lines[0]);
  const items: NoteNode[] = [];
  let used = 0;
  while (used < lines.length && kindOfItem(lines[used]) === kind) {
    const item = readItem(lines.slice(used), depth);
    items.push(item.block);
    used += item.used;
    // Blank lines part items, not lists.
    let next = used;
    while (lines[next]?.text.trim() === "") next += 1;
    if (kindOfItem(lines[next]) === kind) used = next;
  }
  const name = /\d/.test(items[0]?.children[0]?.text ?? "") ? "OrderedList" : "BulletList";
  return { block: { name, ...placeOf(lines.slice(0, used)), children: items }, used };
}

/** The sign that all items of one list share. */
function kindOfItem(line: Line | undefined): string | undefined {
  if (!line || RULE.test(line.text)) return undefined;
  return ITEM.exec(line.text)?.[2]?.at(-1);
}

function readItem(lines: readonly Line[], depth: number) {
  const [first = { text: "", from: 0 }] = lines;
  const [, indent = "", mark = "", blanks = ""] = ITEM.exec(first.text) ?? [];
  const width = indent.length + mark.length + (blanks.length > 4 ? 1 : Math.max(1, blanks.length));
  const inner = [cut(first, width)];
  for (const line of lines.slice(1)) {
    const isInside = line.text.slice(0, width).trim() === "";
    if (!isInside && !goesOn(inner, line)) break;
    inner.push(isInside ? cut(line, width) : line);
  }
  while (inner.length > 1 && !inner.at(-1)?.text.trim()) inner.pop();
  const markNode = { ...markAt("ListMark", first.from + indent.length, mark.length), text: mark };
  const children = [markNode, ...parseBlocks(inner, depth)];
  return { block: { name: "ListItem", ...placeOf(inner, markNode), children }, used: inner.length };
}

function cut({ text, from }: Line, length: number): Line {
  const shorter = text.slice(length);
  return { text: shorter, from: from + text.length - shorter.length };
}

function paragraphOf(lines: readonly Line[]): NoteNode {
  return { name: "Paragraph", ...placeOf(lines), children: inlineOf(lines) };
}

function markAt(name: string, from: number, length: number): NoteNode {
  return { name, from, to: from + length, children: [] };
}

function placeOf(lines: readonly Line[], start: { from: number } | undefined = lines[0]) {
  const last = lines.at(-1);
  return { from: start?.from ?? 0, to: last ? last.from + last.text.length : 0 };
}

/** Lines that belong together are read as one text; what is found in it is then put in its place in the note. */
function inlineOf(lines: readonly Line[]): NoteNode[] {
  const text = lines.map((line) => line.text).join("\n");
  const starts: number[] = [];
  let length = 0;
  for (const line of lines) {
    starts.push(length);
    length += line.text.length + 1;
  }
  const place = (index: number) => {
    let low = 0;
    let high = starts.length - 1;
    while (low < high) {
      const middle = Math.ceil((low + high) / 2);
      if ((starts[middle] ?? 0) <= index) low = middle;
      else high = middle - 1;
    }
    return (lines[low]?.from ?? 0) + index - (starts[low] ?? 0);
  };
  return nest(text, parseInline(text), place);
}

/** Makes a tree of parts that lie within each other or apart, with the words between them as leaves of their own. */
function nest(text: string, parts: readonly InlinePart[], place: (index: number) => number): NoteNode[] {
  const sorted = [...parts].sort((a, b) => a.from - b.from || b.to - a.to);
  let next = 0;
  const childrenOf = (from: number, to: number): NoteNode[] => {
    const nodes: NoteNode[] = [];
    let at = from;
    const addWords = (end: number) => {
      if (end > at) nodes.push({ ...put("Text", at, end), text: text.slice(at, end), children: [] });
    };
    for (let part = sorted[next]; part && part.from < to; part = sorted[next]) {
      next += 1;
      addWords(part.from);
      const isLeaf = part.name.endsWith("Mark") || part.name === "URL";
      const children = isLeaf ? [] : childrenOf(part.from, part.to);
      nodes.push({ ...put(part.name, part.from, part.to), text: part.text, children });
      at = part.to;
    }
    addWords(to);
    return nodes;
  };
  const put = (name: string, from: number, to: number) => ({
    name,
    from: place(from),
    to: place(to - 1) + 1,
  });
  return childrenOf(0, text.length);
}
