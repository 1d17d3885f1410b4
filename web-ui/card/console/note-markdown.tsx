import { Fragment, memo, type ReactNode } from "react";
import { ExternalLink } from "../../kit/external-link.js";
import { noteLinkTarget } from "./note-link.js";
import { type NoteNode, parseNote } from "./note-syntax.js";

/** A note as it reads. Raw HTML in it stays text. */
export const NoteMarkdown = memo(function NoteMarkdown({ text }: { text: string }) {
  return renderNoteMarkdown(text);
});

export function renderNoteMarkdown(text: string): ReactNode {
  return draw(parseNote(text));
}

function draw(node: NoteNode): ReactNode {
  const { name, text = "" } = node;
  switch (name) {
    case "Text":
      return text;
    case "Paragraph":
      return <p>{drawAll(node)}</p>;
    case "ATXHeading1":
      return <h1 className="text-[1.25em] font-bold">{drawAll(node)}</h1>;
    case "ATXHeading2":
      return <h2 className="text-[1.1em] font-bold">{drawAll(node)}</h2>;
    case "ATXHeading3":
      return <h3 className="font-bold">{drawAll(node)}</h3>;
    case "Emphasis":
      return <em>{drawAll(node)}</em>;
    case "StrongEmphasis":
      return text === "_" ? <u>{drawAll(node)}</u> : <strong className="font-bold">{drawAll(node)}</strong>;
    case "Strikethrough":
      return <s>{drawAll(node)}</s>;
    case "InlineCode":
      return <code className="rounded-control bg-surface-2 px-1 font-mono">{text}</code>;
    case "FencedCode":
      return (
        <pre className="rounded-control bg-surface-2 px-2 py-1 font-mono whitespace-pre-wrap">
          <code>{text}</code>
        </pre>
      );
    case "Blockquote":
      return (
        <blockquote className="border-l-2 border-hairline-strong pl-2 text-muted">{drawAll(node)}</blockquote>
      );
    case "BulletList":
      return <ul className="list-disc pl-5">{drawAll(node)}</ul>;
    case "OrderedList":
      return (
        <ol
          start={Number.parseInt(node.children[0]?.children[0]?.text ?? "1", 10)}
          className="list-decimal pl-6"
        >
          {drawAll(node)}
        </ol>
      );
    case "ListItem":
      return <li>{drawAll(node)}</li>;
    case "Link":
      return (
        <NoteLink address={node.children.findLast((child) => child.name === "URL")?.text}>{text}</NoteLink>
      );
    case "URL":
      return <NoteLink address={text}>{text}</NoteLink>;
    default:
      return name.endsWith("Mark") ? null : <div>{drawAll(node)}</div>;
  }
}

function drawAll({ children }: NoteNode): ReactNode {
  return children.map((child) => <Fragment key={child.from}>{draw(child)}</Fragment>);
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
