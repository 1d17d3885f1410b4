import { decodeReferences } from "../html/references.js";
import { eachAttribute, scanHtml } from "../html/scan-html.js";

/** An element of a Word file, named in small letters and without its prefix, which each program chooses by itself. */
export interface WordElement {
  name: string;
  attributes: string;
  children: WordElement[];
  /** What stands in it directly, as it was written. */
  text: string;
}

/** Word nests nothing as deep, and a file made to harm could fill the stack. */
const DEEPEST = 500;

/** The root has no name. */
export function readElements(xml = ""): WordElement {
  const root: WordElement = { name: "", attributes: "", children: [], text: "" };
  const open = [root];
  for (const piece of scanHtml(xml, [])) {
    const around = open.at(-1) ?? root;
    if (piece.kind === "text") around.text += piece.text;
    if (piece.kind !== "tag") continue;
    const { name, attributes, isClosing } = piece;
    if (isClosing) {
      if (open.length > 1) open.pop();
      continue;
    }
    const element = { name: name.slice(name.indexOf(":") + 1), attributes, children: [], text: "" };
    if (open.length < DEEPEST) around.children.push(element);
    if (!attributes.endsWith("/")) open.push(element);
  }
  return root;
}

/** The first element of that name in the first of that name, and so on. */
export function elementAt(element: WordElement | undefined, ...path: string[]): WordElement | undefined {
  return path.reduce((around, name) => around?.children.find((child) => child.name === name), element);
}

/** What an element says, mostly in its `val`; undefined where it isn't there or says nothing. */
export function valueIn(element: WordElement | undefined, wanted = "val"): string | undefined {
  for (const { name, value } of eachAttribute(element?.attributes ?? ""))
    if (name.slice(name.indexOf(":") + 1) === wanted) return decodeReferences(value);
  return undefined;
}

export function elementsBy(
  attribute: string,
  around: WordElement | undefined,
): Map<string | undefined, WordElement> {
  return new Map(around?.children.map((element) => [valueIn(element, attribute), element]));
}
