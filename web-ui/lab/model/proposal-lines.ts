/*
 * Turns a proposal into readable lines by looking its ids up in the current board, so something
 * deleted in the meantime still gets a line instead of an error. The lines keep a fixed order:
 * removed nodes, removed connections, renames, added nodes, added connections.
 */
import { NODE_TYPES } from "../../../common/lab/node-types.js";
import type { BlueprintBoard, BlueprintProposal } from "../../../common/records/blueprint.js";

/** Describes what a proposal would change on its board as it is now. */
export function proposalLines(proposal: BlueprintProposal, { nodes, edges }: BlueprintBoard): string[] {
  const nameOf = (id: string) => nodes.find((node) => node.id === id)?.name;
  const gone = (id: string) => `${id} (already gone)`;
  // Looks in the added nodes first, because a new connection can point to a node that the board
  // doesn't have yet. An added node with ref "n1" and name "Cart" gives "Cart" in quotes.
  const end = (id: string) => {
    const name = proposal.addNodes.find(({ ref }) => ref === id)?.name ?? nameOf(id);
    return name === undefined ? gone(id) : `"${name}"`;
  };
  const lines = [
    ...proposal.removeNodeIds.map((id) => {
      const name = nameOf(id);
      return `Remove ${name === undefined ? gone(id) : `"${name}"`}`;
    }),
    ...proposal.removeEdgeIds.map((id) => {
      const edge = edges.find((other) => other.id === id);
      if (!edge) return `Remove connection ${gone(id)}`;
      return `Remove connection ${end(edge.source.nodeId)} → ${end(edge.target.nodeId)}`;
    }),
    ...proposal.renames.map(({ nodeId, name }) => {
      const before = nameOf(nodeId);
      if (before === undefined) return `Rename ${nodeId} to "${name}" (already gone)`;
      return `Rename "${before}" to "${name}"`;
    }),
    ...proposal.addNodes.map(({ type, name }) => `Add ${NODE_TYPES[type].label} "${name}"`),
    ...proposal.addEdges.map(
      ({ from, to, label }) => `Connect ${end(from)} → ${end(to)}${label && ` (${label})`}`,
    ),
  ];
  return lines.length > 0 ? lines : ["No changes"];
}
