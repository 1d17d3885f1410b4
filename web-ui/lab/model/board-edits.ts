import { type BlueprintNodeType, NODE_TYPES } from "../../../common/lab/node-types.js";
import type {
  BlueprintBoard,
  BlueprintEdge,
  BlueprintNode,
  CustomNodeType,
} from "../../../common/records/blueprint.js";

/** A type that the palette offers: a built-in one, or one of the user's own. */
export type PaletteType =
  { type: BlueprintNodeType; customType?: undefined } | { type: "custom"; customType: CustomNodeType };

export function newNode(
  { type, customType }: PaletteType,
  { x, y }: { x: number; y: number },
): BlueprintNode {
  return {
    id: crypto.randomUUID(),
    type,
    name: customType?.name ?? NODE_TYPES[type].label,
    ...(type === "custom" && { customType: customType?.name ?? "" }),
    ...(customType && { customTypeId: customType.id }),
    description: "",
    x: Math.round(x),
    y: Math.round(y),
  };
}

/**
 * Changes a node's type, and removes its link to one of the user's own types. The name of that type stays if the new
 * type is "custom".
 */
export function withType(node: BlueprintNode, type: BlueprintNodeType): BlueprintNode {
  const { customTypeId: _own, customType = "", ...rest } = node;
  return { ...rest, type, ...(type === "custom" && { customType }) };
}

/** Removes a node's own size. The canvas then derives it from the node's shape and text. */
export function withoutSize({ w: _width, h: _height, ...node }: BlueprintNode): BlueprintNode {
  return node;
}

export function editNode(
  board: BlueprintBoard,
  id: string,
  edit: (node: BlueprintNode) => BlueprintNode,
): BlueprintBoard {
  return { ...board, nodes: board.nodes.map((node) => (node.id === id ? edit(node) : node)) };
}

export function editEdge(
  board: BlueprintBoard,
  id: string,
  edit: (edge: BlueprintEdge) => BlueprintEdge,
): BlueprintBoard {
  return { ...board, edges: board.edges.map((edge) => (edge.id === id ? edit(edge) : edge)) };
}

/** Removes a node and all of its connections. */
export function withoutNode({ nodes, edges }: BlueprintBoard, id: string): BlueprintBoard {
  return {
    nodes: nodes.filter((node) => node.id !== id),
    edges: edges.filter(({ source, target }) => source.nodeId !== id && target.nodeId !== id),
  };
}

export function withoutEdge(board: BlueprintBoard, id: string): BlueprintBoard {
  return { ...board, edges: board.edges.filter((edge) => edge.id !== id) };
}
