/*
 * Turns the syntax tree of an editor's text into a flat list of headings and declarations, in the
 * order of the tree. `extractOutline` walks the tree and works out the depths, while `entryOf`
 * decides by a node's name whether it makes an entry. Grammars name their nodes differently, so
 * the patterns and sets here accept several spellings.
 */
import { ensureSyntaxTree, language, syntaxTree, syntaxTreeAvailable } from "@codemirror/language";
import type { EditorState } from "@codemirror/state";
import type { SyntaxNode } from "@lezer/common";

export interface OutlineEntry {
  name: string;
  kind: string;
  /** The number of the line, counted from 1. */
  line: number;
  depth: number;
}

/**
 * The longest time in milliseconds that one extraction may spend on further parsing.
 */
const PARSE_MS = 200;
const HEADING = /^(?:ATX|Setext)Heading([1-6])$/;
const DECLARATION =
  /^(Class|Interface|Trait|Enum|Struct|Function|Method|TypeAlias|Type|Impl|Module|Namespace|Object)(?:Declaration|Definition|Decl|Item|Spec)$/;
const KINDS = new Map([
  ["TypeAlias", "type"],
  ["Module", "namespace"],
]);
const NAMES = new Set([
  "VariableDefinition",
  "PropertyDefinition",
  "TypeDefinition",
  "Name",
  "VariableName",
  "Definition",
  "BoundIdentifier",
  "TypeIdentifier",
  "Identifier",
  "DefName",
  "FieldName",
]);

/** Whether the whole text has been parsed. The parser reads a long text in several steps. */
export function isParsed(state: EditorState): boolean {
  // A text without a language has nothing to parse, so it counts as parsed.
  return !state.facet(language) || syntaxTreeAvailable(state, state.doc.length);
}

/**
 * Returns the outline of a text. If `isSettled` is true, the parser may take extra time for the rest of a long text.
 */
export function extractOutline(state: EditorState, isSettled = true): OutlineEntry[] {
  const { doc } = state;
  // `ensureSyntaxTree` returns null if the time runs out. The part that has been parsed so far is
  // used then.
  const tree = (isSettled && ensureSyntaxTree(state, doc.length, PARSE_MS)) || syntaxTree(state);
  const entries: OutlineEntry[] = [];
  /** The end positions of the declarations around the current node. */
  const open: number[] = [];
  tree.iterate({
    enter: (node) => {
      const found = entryOf(node.node, state);
      if (!found?.name) return;
      // Drops the declarations that end before this node. With a class from 0 to 100, a method at
      // 10 gets depth 1, and a function at 120 gets depth 0 again.
      while (open.length > 0 && (open.at(-1) ?? 0) <= node.from) open.pop();
      const isHeading = found.kind === "heading";
      const depth = isHeading ? found.level - 1 : open.length;
      entries.push({ name: found.name, kind: found.kind, line: doc.lineAt(node.from).number, depth });
      // A heading's node covers the heading but not its section, so it can't enclose other
      // entries.
      if (!isHeading) open.push(node.to);
    },
  });
  return entries;
}

function entryOf(node: SyntaxNode, state: EditorState): { name: string; kind: string; level: number } | null {
  const text = ({ from, to }: { from: number; to: number }) => state.sliceDoc(from, to);
  const level = HEADING.exec(node.name)?.[1];
  if (level) {
    const [line = ""] = text(node).split("\n", 1);
    // "## Setup ##" becomes "Setup".
    const name = line
      .replace(/^#+\s*/, "")
      .replace(/[\s#]+$/, "")
      .trim();
    return { name, kind: "heading", level: Number(level) };
  }
  const word = DECLARATION.exec(node.name)?.[1];
  if (word) {
    const name = childOf(node, (child) => NAMES.has(child));
    // `FunctionDeclaration` yields "function". `KINDS` covers the words whose lower case isn't the
    // wanted kind.
    return name && { name: text(name), kind: KINDS.get(word) ?? word.toLowerCase(), level: 0 };
  }
  // A variable counts only if a function is assigned to it directly: `const add = () => 1` makes
  // an entry, `const n = 1` doesn't.
  if (node.name !== "VariableDeclaration") return null;
  const isFunction = childOf(node, (child) => child === "ArrowFunction" || child === "FunctionExpression");
  const name = isFunction && childOf(node, (child) => child === "VariableDefinition");
  return name ? { name: text(name), kind: "function", level: 0 } : null;
}

function childOf(node: SyntaxNode, isWanted: (name: string) => boolean): SyntaxNode | null {
  for (let child = node.firstChild; child; child = child.nextSibling) if (isWanted(child.name)) return child;
  return null;
}
