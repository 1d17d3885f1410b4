import type { Edge, Node } from "@xyflow/react";
import type { Boards } from "../../../common/lab/board-tree.js";
import { customTypeOf } from "../../../common/lab/custom-type.js";
import { NODE_TYPES } from "../../../common/lab/node-types.js";
import { type BlueprintShape, NODE_SIDES, type NodeSide } from "../../../common/lab/vocabulary.js";
import type {
  BlueprintBoard,
  BlueprintEdge,
  BlueprintNode,
  CustomNodeType,
} from "../../../common/records/blueprint.js";
import type { IconName } from "../../kit/icon.js";
import { arrowMarkers } from "./edge-edits.js";
import { CUSTOM_TYPE_ICONS, type LabColor, NODE_DISPLAYS, SHAPE_SIZES } from "./tables.js";

/** What the canvas stores of a node, apart from its position and size. */
export type NodeData = Pick<
  BlueprintNode,
  "name" | "type" | "customType" | "customTypeId" | "description" | "textAlign"
> & {
  /**
   * The look of the type that the user has created. Missing if the node has a built-in type, or if its own type was
   * deleted.
   */
  customDef?: Pick<CustomNodeType, "name" | "icon" | "color" | "shape">;
  /** Whether the node has an inner board, even an empty one. */
  hasInternals: boolean;
};

export type EdgeData = Omit<BlueprintEdge, "id" | "source" | "target">;

export type CanvasNode = Node<NodeData, "blueprint">;
export type CanvasEdge = Edge<EdgeData, "blueprint">;

export interface CanvasElements {
  nodes: CanvasNode[];
  edges: CanvasEdge[];
}

/** Returns a board's nodes and edges as the canvas draws them. A missing board is drawn as an empty one. */
export function toCanvasElements(
  board: BlueprintBoard | undefined,
  boards: Boards,
  customTypes: readonly CustomNodeType[],
): CanvasElements {
  const { nodes = [], edges = [] } = board ?? {};
  const names = new Map(nodes.map(({ id, name }) => [id, name]));
  return {
    nodes: nodes.map((node) => toCanvasNode(node, customTypes, Object.hasOwn(boards, node.id))),
    edges: edges.map((edge) => toCanvasEdge(edge, (id) => names.get(id) ?? id)),
  };
}

function toCanvasNode(
  node: BlueprintNode,
  customTypes: readonly CustomNodeType[],
  hasInternals: boolean,
): CanvasNode {
  const { name, type, customType, customTypeId, description, textAlign, w, h } = node;
  const own = customTypeOf(customTypes, node);
  const data: NodeData = {
    name,
    type,
    description,
    hasInternals,
    ...(customType !== undefined && { customType }),
    ...(customTypeId !== undefined && { customTypeId }),
    ...(textAlign !== undefined && { textAlign }),
    ...(own && { customDef: { name: own.name, icon: own.icon, color: own.color, shape: own.shape } }),
  };
  const look = nodeLook(data);
  return {
    id: node.id,
    type: "blueprint",
    position: { x: node.x, y: node.y },
    data,
    ...(w !== undefined && { width: w }),
    ...(h !== undefined && { height: h }),
    // The width of nodes that the user hasn't resized. Their height depends on their text.
    style: { width: SHAPE_SIZES[look.shape].width },
    // Otherwise screen readers would read out the id.
    ariaLabel: `${name}, ${look.label}`,
  };
}

export interface NodeLook {
  shape: BlueprintShape;
  icon: IconName;
  color: LabColor;
  /** The name of the node's type. */
  label: string;
}

/** Returns how a node looks. This depends on the user's own type, if the node has one, or else on its built-in type. */
export function nodeLook({
  type,
  customType,
  customDef,
}: Pick<NodeData, "type" | "customType" | "customDef">): NodeLook {
  if (customDef) {
    const { name, color, shape } = customDef;
    const icon = CUSTOM_TYPE_ICONS.find((known) => known === customDef.icon) ?? CUSTOM_TYPE_ICONS[0];
    return { label: name, icon, color, shape };
  }
  const { icon, color } = NODE_DISPLAYS[type];
  const { shape, label } = NODE_TYPES[type];
  return { shape, icon, color, label: (type === "custom" && customType) || label };
}

export function toCanvasEdge(edge: BlueprintEdge, nameOf: (nodeId: string) => string): CanvasEdge {
  const { id, source, target, ...data } = edge;
  const way = `${nameOf(source.nodeId)} to ${nameOf(target.nodeId)}`;
  return {
    id,
    type: "blueprint",
    data,
    label: data.label,
    source: source.nodeId,
    sourceHandle: source.handle,
    target: target.nodeId,
    targetHandle: target.handle,
    ...arrowMarkers(data.arrow, data.color),
    ariaLabel: data.label ? `${data.label}: ${way}` : `Connection from ${way}`,
  };
}

/** Converts the canvas back into a board, without the data that is only for drawing. */
export function toStoredBoard(nodes: readonly CanvasNode[], edges: readonly CanvasEdge[]): BlueprintBoard {
  return { nodes: nodes.map(toStoredNode), edges: edges.map(toStoredEdge) };
}

function toStoredNode({ id, position, width, height, data }: CanvasNode): BlueprintNode {
  const { customDef: _look, hasInternals: _internals, ...stored } = data;
  return {
    id,
    ...stored,
    x: Math.round(position.x),
    y: Math.round(position.y),
    ...(width !== undefined && { w: Math.round(width) }),
    ...(height !== undefined && { h: Math.round(height) }),
  };
}

function toStoredEdge({
  id,
  source,
  sourceHandle,
  target,
  targetHandle,
  label,
  data,
}: CanvasEdge): BlueprintEdge {
  return {
    id,
    source: { nodeId: source, handle: sideOf(sourceHandle) },
    target: { nodeId: target, handle: sideOf(targetHandle) },
    label: data?.label ?? (typeof label === "string" ? label : ""),
    arrow: data?.arrow ?? "forward",
    lineStyle: data?.lineStyle ?? "solid",
    shape: data?.shape ?? "curved",
    bend: data?.bend ?? null,
    color: data?.color ?? null,
    condition: data?.condition ?? "",
  };
}

function sideOf(handle: string | null | undefined): NodeSide {
  return NODE_SIDES.find((side) => side === handle) ?? "top";
}
