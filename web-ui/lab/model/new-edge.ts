import type { NodeSide } from "../../../common/lab/vocabulary.js";
import type { BlueprintBoard, BlueprintEdge, BlueprintNode } from "../../../common/records/blueprint.js";

/** The size of most nodes, in canvas pixels. */
const USUAL_SIZE = { x: 192, y: 64 };
/** How far a connection bends around the nodes between its ends. */
const DETOUR = 60;

/** Connects two nodes of a board. The line starts and ends on the sides that face each other. */
export function newEdge({ nodes }: BlueprintBoard, from: string, to: string): BlueprintEdge {
  const [source, target] = [from, to].map((id) => nodes.find((node) => node.id === id));
  const { sides, bend } = source && target ? routeBetween(source, target, nodes) : STRAIGHT_ON;
  return {
    id: crypto.randomUUID(),
    source: { nodeId: from, handle: sides[0] },
    target: { nodeId: to, handle: sides[1] },
    label: "",
    arrow: "forward",
    lineStyle: "solid",
    shape: "curved",
    bend,
    color: null,
    condition: "",
  };
}

interface Route {
  sides: [NodeSide, NodeSide];
  bend: BlueprintEdge["bend"];
}

const STRAIGHT_ON: Route = { sides: ["right", "left"], bend: null };

function routeBetween(source: BlueprintNode, target: BlueprintNode, nodes: readonly BlueprintNode[]): Route {
  const isColumn = Math.abs(target.x - source.x) < USUAL_SIZE.x;
  const [along, across] = isColumn ? (["y", "x"] as const) : (["x", "y"] as const);
  const isInLine = (node: BlueprintNode) => Math.abs(node[across] - source[across]) < USUAL_SIZE[across];
  const isBetween = (node: BlueprintNode) =>
    isInLine(node) && (node[along] - source[along]) * (node[along] - target[along]) < 0;
  // Lines are drawn behind nodes. One that passes behind a node would look like two connections.
  if (isInLine(target) && nodes.some(isBetween)) {
    return isColumn
      ? { sides: ["right", "right"], bend: { dx: DETOUR, dy: 0 } }
      : { sides: ["bottom", "bottom"], bend: { dx: 0, dy: DETOUR } };
  }
  const isOnward = target[along] >= source[along];
  if (isColumn) return { sides: isOnward ? ["bottom", "top"] : ["top", "bottom"], bend: null };
  return isOnward ? STRAIGHT_ON : { sides: ["left", "right"], bend: null };
}
