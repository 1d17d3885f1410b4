import type { BlueprintBoard, ProposalInput } from "../../../common/records/blueprint.js";

/**
 * Replaces the names of nodes in a proposal with their ids, or with the references of new nodes, because agents read
 * tables that only contain names. Keeps a name that several nodes have. Uses the names from before the proposal,
 * otherwise one of its renames could break a connection.
 */
export function resolveNodeIds<Proposal extends ProposalInput>(
  { nodes }: BlueprintBoard,
  proposal: Proposal,
): Proposal {
  const idOf = (name: string) => {
    if (nodes.some(({ id }) => id === name)) return name;
    const [found, ...others] = nodes.filter((node) => node.name === name);
    return found && others.length === 0 ? found.id : name;
  };
  const isNew = (name: string) => proposal.addNodes.some(({ ref }) => ref === name);
  const refOf = (name: string) => {
    const [added, ...others] = proposal.addNodes.filter((node) => node.name === name);
    return added && others.length === 0 ? added.ref : name;
  };
  const endOf = (name: string) => {
    if (isNew(name)) return name;
    return nodes.some((node) => [node.id, node.name].includes(name)) ? idOf(name) : refOf(name);
  };
  return {
    ...proposal,
    addEdges: proposal.addEdges.map((edge) => ({ ...edge, from: endOf(edge.from), to: endOf(edge.to) })),
    removeNodeIds: proposal.removeNodeIds.map(idOf),
    renames: proposal.renames.map((rename) => ({ ...rename, nodeId: idOf(rename.nodeId) })),
  };
}

export function whyNotFound({ nodes }: BlueprintBoard, name: string): string {
  const count = nodes.filter((node) => node.name === name).length;
  return count > 1 ? `${count} parts have that name, so it needs the id` : "not on this board";
}
