import { Fragment, memo, type ReactNode } from "react";
import { ExternalLink } from "../../kit/external-link.js";
import { noteLinkTarget } from "./note-link.js";
import { addressOf, MAX_DEPTH, type NoteNode, noteParser, wordsOf } from "./note-syntax.js";

/**
 * Only about this much of a note is drawn, because the list shows only four lines of it. Drawing hundreds of long notes
 * in full would take seconds.
 */
const DRAWN_CHARS = 2_000;

/** Shows a note's Markdown formatted. HTML in the note is shown as text. */
export const NoteMarkdown = memo(function NoteMarkdown({ text }: { text: string }) {
  const end = text.indexOf("\n", DRAWN_CHARS);
  return renderNoteMarkdown(end === -1 ? text : text.slice(0, end));
});

export function renderNoteMarkdown(text: string): ReactNode {
  return <div>{drawContent(text, noteParser.parse(text).topNode)}</div>;
}

function draw(text: string, node: NoteNode, depth: number): ReactNode {
  const { name, from, to } = node;
  if (depth > MAX_DEPTH) return text.slice(from, to);
  const content = (start = from, end = to) => drawContent(text, node, depth, start, end);
  const inner = () => {
    const words = wordsOf(node);
    return content(words.from, words.to);
  };
  switch (name) {
    case "ATXHeading1":
      return <h1 className="text-[1.25em] font-bold">{content(...headingOf(text, node))}</h1>;
    case "ATXHeading2":
      return <h2 className="text-[1.1em] font-bold">{content(...headingOf(text, node))}</h2>;
    case "ATXHeading3":
      return <h3 className="font-bold">{content(...headingOf(text, node))}</h3>;
    case "Emphasis":
      return <em>{inner()}</em>;
    case "StrongEmphasis":
      return text[from] === "_" ? <u>{inner()}</u> : <strong className="font-bold">{inner()}</strong>;
    case "Strikethrough":
      return <s>{inner()}</s>;
    case "InlineCode":
      return <code className="rounded-control bg-surface-2 px-1 font-mono">{inner()}</code>;
    case "FencedCode":
      return (
        <pre className="rounded-control bg-surface-2 px-2 py-1 font-mono whitespace-pre-wrap">
          <code>{node.getChildren("CodeText").map((part) => text.slice(part.from, part.to))}</code>
        </pre>
      );
    case "Blockquote":
      return (
        <blockquote className="border-l-2 border-hairline-strong pl-2 text-muted">{content()}</blockquote>
      );
    // In Markdown, text that continues a list item is indented. `pre-line` hides that indentation, but keeps line
    // breaks.
    case "BulletList":
      return <ul className="list-disc pl-5 whitespace-pre-line">{content()}</ul>;
    case "OrderedList":
      return (
        <ol
          start={Number.parseInt(text.slice(from, to), 10)}
          className="list-decimal pl-6 whitespace-pre-line"
        >
          {content()}
        </ol>
      );
    case "ListItem":
      return <li>{content()}</li>;
    case "Link": {
      const address = addressOf(node);
      if (!address) return content();
      const words = wordsOf(node);
      return (
        <NoteLink address={text.slice(address.from, address.to).replace(/^<|>$/g, "")}>
          {text.slice(words.from, words.to).replace(/\n[\s>]*/g, "\n")}
        </NoteLink>
      );
    }
    case "URL":
      return <NoteLink address={text.slice(from, to)}>{text.slice(from, to)}</NoteLink>;
    default:
      return node.type.is("LeafBlock") ? <p>{content(startOfLine(text, from))}</p> : content();
  }
}

/** Draws a node's children and the text between them, but not Markdown's own characters, such as "#" or ">". */
function drawContent(text: string, node: NoteNode, depth = 0, from = node.from, to = node.to): ReactNode[] {
  const drawn: ReactNode[] = [];
  const holdsBlocks = node.type.isTop || node.type.is("BlockContext");
  let at = from;
  const addWords = (end: number) => {
    const words = text.slice(at, end);
    if (holdsBlocks ? words.trim() : words) drawn.push(words);
  };
  for (let child = node.childAfter(from); child && child.to <= to; child = child.nextSibling) {
    addWords(child.from);
    at = child.to;
    if (/^(Header|Quote|List)Mark$/.test(child.name)) {
      if (text[at] === " ") at += 1;
    } else {
      drawn.push(<Fragment key={child.from}>{draw(text, child, depth + 1)}</Fragment>);
    }
  }
  addWords(to);
  return drawn;
}

/** Returns the range of a heading's text, without the blanks around it. */
function headingOf(text: string, node: NoteNode): [from: number, to: number] {
  const { from, to } = wordsOf(node);
  const words = text.slice(from, to);
  return [to - words.trimStart().length, from + words.trimEnd().length];
}

/**
 * Returns `at`, or the start of its line if only blanks come before it, so that pasted code keeps the indentation of
 * its first line.
 */
function startOfLine(text: string, at: number): number {
  const start = text.lastIndexOf("\n", at - 1) + 1;
  return text.slice(start, at).trim() ? at : start;
}

function NoteLink({ address = "", children }: { address?: string; children: ReactNode }) {
  const target = noteLinkTarget(address);
  if (!target) return children;
  return (
    <ExternalLink
      href={target}
      title={target}
      className="text-accent underline underline-offset-2 hover:no-underline"
    >
      {children}
    </ExternalLink>
  );
}
