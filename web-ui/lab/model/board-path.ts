import { type Boards, parentBoardOf, ROOT_BOARD } from "../../../common/lab/board-tree.js";
import { customTypeOf } from "../../../common/lab/custom-type.js";
import type { BlueprintNodeType } from "../../../common/lab/node-types.js";
import type { BlueprintDomain } from "../../../common/lab/vocabulary.js";
import type { BlueprintNode, CustomNodeType } from "../../../common/records/blueprint.js";
import { NODE_DISPLAYS } from "./tables.js";

/** A board on the path from the top board to the open one. */
export interface Crumb {
  key: string;
  name: string;
}

const ROOT_CRUMB: Crumb = { key: ROOT_BOARD, name: "Root" };

/** Returns the nodes of all boards. If two nodes have the same id, the later one counts. */
export function allNodesById(boards: Boards): Map<string, BlueprintNode> {
  return new Map(Object.values(boards).flatMap(({ nodes }) => nodes.map((node) => [node.id, node])));
}

/** Returns the path from the top board to the board `key`. */
export function breadcrumbPath(
  boards: Boards,
  nodes: ReadonlyMap<string, BlueprintNode>,
  key: string,
): Crumb[] {
  const path: Crumb[] = [];
  let at: string | null = key;
  // Imported boards can contain their own node. Without a limit, the path would then never end.
  for (
    let steps = Object.keys(boards).length + 1;
    steps > 0 && at !== null && at !== ROOT_BOARD;
    steps -= 1
  ) {
    const node = nodes.get(at);
    if (!node) break;
    path.unshift({ key: at, name: node.name });
    at = parentBoardOf(boards, at);
  }
  return [ROOT_CRUMB, ...path];
}

/**
 * The group of node types that the palette opens first on the board inside a node of this type. For types that aren't
 * listed, it opens the node's own group.
 */
const INNER_DOMAINS: Partial<Record<BlueprintNodeType, BlueprintDomain>> = {
  frontend: "frontend",
  api: "api",
  service: "service",
  database: "data",
  queue: "messaging",
};

/** Returns the group of types that suits a board best. */
export function contextDomain(
  boards: Boards,
  key: string,
  customTypes: readonly CustomNodeType[],
): BlueprintDomain {
  const node = key === ROOT_BOARD ? undefined : allNodesById(boards).get(key);
  if (!node) return "system";
  if (node.type === "custom") return customTypeOf(customTypes, node)?.domain ?? "system";
  return INNER_DOMAINS[node.type] ?? NODE_DISPLAYS[node.type].group;
}

/** Returns the name by which users know a board, which is that of the component around it. */
export function boardName(boards: Boards, key: string): string {
  return key === ROOT_BOARD ? "the top board" : (allNodesById(boards).get(key)?.name ?? key);
}
