import type { Nodes } from "mdast";

const LINE_BREAK = /^<br\s*\/?>$/i;

/**
 * A plugin for the Markdown parser that reads "<br>" as a line break, because cells of a table have no other way to get
 * one. All other tags stay text.
 */
export const markdownBreaks = () => resolveBreaks;

function resolveBreaks(node: Nodes): void {
  if (!("children" in node)) return;
  for (const [at, child] of node.children.entries()) {
    if (child.type === "html" && LINE_BREAK.test(child.value.trim())) node.children[at] = { type: "break" };
    else resolveBreaks(child);
  }
}
