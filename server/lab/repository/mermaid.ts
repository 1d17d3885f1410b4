import { customTypeOf } from "../../../common/lab/custom-type.js";
import { NODE_TYPES } from "../../../common/lab/node-types.js";
import {
  type BlueprintShape,
  COLOR_VALUES,
  DASH_PATTERNS,
  type EdgeArrow,
} from "../../../common/lab/vocabulary.js";
import type {
  BlueprintBoard,
  BlueprintEdge,
  BlueprintNode,
  CustomNodeType,
} from "../../../common/records/blueprint.js";
import { flatten } from "../text-lines.js";

/** The characters around a node's text, by shape. */
const FORMS: Readonly<Record<BlueprintShape, readonly [string, string]>> = {
  card: ["[", "]"],
  sticky: ["[", "]"],
  browser: ["[[", "]]"],
  pill: ["([", "])"],
  hexagon: ["{{", "}}"],
  cylinder: ["[(", ")]"],
  chip: ["((", "))"],
  cloud: ["(", ")"],
  shield: ["{", "}"],
  diamond: ["{", "}"],
  pipe: [">", "]"],
};

/** How each arrow is written for solid lines, and for dashed or dotted lines. */
const ARROWS: Readonly<Record<EdgeArrow, readonly [string, string]>> = {
  forward: ["-->", "-.->"],
  both: ["<-->", "<-.->"],
  dual: ["<-->", "<-.->"],
  none: ["---", "-.-"],
};

/** Returns a board as a Mermaid flowchart, which many Markdown viewers can draw. */
export function mermaidLines(
  { nodes, edges }: BlueprintBoard,
  customTypes: readonly CustomNodeType[],
): string[] {
  const lines = [
    ...nodes.map((node) => nodeLine(node, customTypes)),
    ...edges.map(edgeLine),
    ...edges.flatMap(edgeStyleLine),
  ];
  return ["flowchart LR", ...lines.map((line) => `  ${line}`)];
}

/**
 * Quotes a text. Escapes a backtick at the start, which would make it Markdown, and "%%{", which starts a directive
 * anywhere. Either would break the whole diagram.
 */
function quoted(text: string): string {
  const safe = flatten(text)
    .replaceAll("<", "&lt;")
    .replaceAll('"', "#quot;")
    .replace(/^`/, "#96;")
    .replaceAll("%%{", "#37;%{");
  return `"${safe}"`;
}

function nodeLine(node: BlueprintNode, customTypes: readonly CustomNodeType[]): string {
  const { id, type, customType, name } = node;
  const { shape } = customTypeOf(customTypes, node) ?? NODE_TYPES[type];
  const [before, after] = FORMS[shape];
  const label = type === "custom" && customType ? `${name} (${customType})` : name;
  return `${id}${before}${quoted(label)}${after}`;
}

function edgeLine({ source, target, arrow, lineStyle, label, condition }: BlueprintEdge): string {
  const line = ARROWS[arrow][lineStyle === "solid" ? 0 : 1];
  const [words, when] = [label.trim(), condition.trim()];
  const text = words && when ? `${words} [${when}]` : words || when;
  return [source.nodeId, text ? `${line}|${quoted(text)}|` : line, target.nodeId].join(" ");
}

/**
 * Returns the line that sets a connection's color and dashes. Mermaid refers to a connection by its position in the
 * list.
 */
function edgeStyleLine({ color, lineStyle }: BlueprintEdge, position: number): string[] {
  const dashes = DASH_PATTERNS[lineStyle];
  const styles = [
    ...(color ? [`stroke:${COLOR_VALUES[color]}`] : []),
    ...(dashes ? [`stroke-dasharray:${dashes}`] : []),
  ];
  return styles.length > 0 ? [`linkStyle ${position} ${styles.join(",")}`] : [];
}
