import {
  type Blueprint,
  type BlueprintBoard,
  type BlueprintEdge,
  type BlueprintNode,
  blueprintEdgeSchema,
  blueprintSchema,
} from "../../common/records/blueprint.js";

export function nodeOf(id: string, changes: Partial<BlueprintNode> = {}): BlueprintNode {
  return { id, type: "service", name: id.toUpperCase(), description: "", x: 0, y: 0, ...changes };
}

/** Creates a connection. Its id consists of the ids of both nodes. */
export function edgeOf(source: string, target: string, changes: Partial<BlueprintEdge> = {}): BlueprintEdge {
  return blueprintEdgeSchema.parse({
    id: `${source}-${target}`,
    source: { nodeId: source, handle: "right" },
    target: { nodeId: target, handle: "left" },
    ...changes,
  });
}

/** Creates a board, for example from the nodes "a b c" and the connections "a-b b-c". */
export function boardOf(nodes: string, edges = ""): BlueprintBoard {
  const words = (text: string) => text.split(" ").filter(Boolean);
  return {
    nodes: words(nodes).map((id) => nodeOf(id)),
    edges: words(edges).map((pair) => {
      const [source = "", target = ""] = pair.split("-");
      return edgeOf(source, target);
    }),
  };
}

export function blueprintOf(changes: Partial<Blueprint> = {}): Blueprint {
  const at = "2026-01-01T00:00:00.000Z";
  return blueprintSchema.parse({
    ...{ id: crypto.randomUUID(), name: "Shop", linkedDir: "/code/shop", createdAt: at, updatedAt: at },
    ...changes,
  });
}
