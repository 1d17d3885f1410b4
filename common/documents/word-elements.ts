import { decodeReferences } from "../html/references.js";
import { eachAttribute, scanHtml } from "../html/scan-html.js";

/** An element of a Word file. Its name is in lower case and without the prefix, which differs between programs. */
export interface WordElement {
  name: string;
  attributes: string;
  children: WordElement[];
  /** The text directly inside the element. Its character references, such as "&amp;", aren't decoded yet. */
  text: string;
}

/** Word never nests elements this deep, but a malicious file could, and overflow the stack. */
const DEEPEST = 500;

/** Parses XML. Returns an element without a name that contains everything. */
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

/** Follows a path of element names, and takes the first match at each step. */
export function elementAt(element: WordElement | undefined, ...path: string[]): WordElement | undefined {
  return path.reduce((around, name) => around?.children.find((child) => child.name === name), element);
}

/** Returns the value of one of the element's attributes, by default `val`. Undefined if there is none. */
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
