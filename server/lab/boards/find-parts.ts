import type { BlueprintBoard, ProposalInput } from "../../../common/records/blueprint.js";

/**
 * A proposal that names the board's parts by their ids. Agents read tables that have names alone, so a name does where
 * exactly one part has it; a part that the proposal itself adds comes first by its reference, and last by its name. By the
 * names as they are before the proposal, or one of its renamings would break the connection beside it.
 */
export function withPartIds<Proposal extends ProposalInput>(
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

/** Why nothing was found under a name. */
export function whyNotFound({ nodes }: BlueprintBoard, name: string): string {
  const count = nodes.filter((node) => node.name === name).length;
  return count > 1 ? `${count} parts have that name, so it needs the id` : "not on this board";
}
