import { randomUUID } from "node:crypto";
import { ownValue } from "../../../common/json.js";
import { assertBoardFits } from "../../../common/lab/check-board.js";
import { MAX_BOARDS, MAX_CUSTOM_TYPES } from "../../../common/lab/limits.js";
import type { BlueprintProposal, CustomNodeType } from "../../../common/records/blueprint.js";
import { RpcError } from "../../lib/rpc-error.js";
import { applyProposal, type ProposalOutcome } from "../boards/apply-proposal.js";
import { duplicateBlueprintNode } from "../boards/duplicate-node.js";
import { resolveNodeIds } from "../boards/resolve-node-ids.js";
import { commitBoard } from "./history.js";
import type { StoredBlueprint } from "./stored-blueprint.js";

export type CustomTypeInput = Omit<CustomNodeType, "id">;

export function withCustomType(blueprint: StoredBlueprint, input: CustomTypeInput): StoredBlueprint {
  const { customTypes } = blueprint;
  if (customTypes.length >= MAX_CUSTOM_TYPES) {
    throw new Error(`Design already has ${MAX_CUSTOM_TYPES} custom types`);
  }
  const name = input.name.trim();
  if (!name) throw new Error("Custom type name is required");
  if (customTypes.some((type) => type.name.toLowerCase() === name.toLowerCase())) {
    throw new Error(`A custom type named "${name}" already exists`);
  }
  return { ...blueprint, customTypes: [...customTypes, { ...input, id: randomUUID(), name }] };
}

export function withoutCustomType(blueprint: StoredBlueprint, id: string): StoredBlueprint {
  const customTypes = blueprint.customTypes.filter((type) => type.id !== id);
  if (customTypes.length === blueprint.customTypes.length) throw new Error("Custom type not found");
  const nodes = Object.values(blueprint.boards).flatMap((board) => board.nodes);
  if (nodes.some((node) => node.customTypeId === id)) {
    throw new RpcError("CONFLICT", "Custom type is in use by a node and cannot be deleted");
  }
  return { ...blueprint, customTypes };
}

/** Copies a node with everything inside it, as one step that can be undone. */
export function withNodeCopy(
  blueprint: StoredBlueprint,
  key: string,
  nodeId: string,
  at: string,
): { blueprint: StoredBlueprint; newNodeId: string } {
  const { boards: before } = blueprint;
  const { boards, newNodeId } = duplicateBlueprintNode(before, key, nodeId, randomUUID);
  if (Object.keys(boards).length > MAX_BOARDS) {
    throw new Error(`Copying this node would exceed the limit of ${MAX_BOARDS} boards`);
  }
  const board = existingBoard(boards, key);
  assertBoardFits(before, key, board);
  // Add the copied boards first, so that undoing the step removes the node and these boards with it.
  const copied = Object.entries(boards).filter(([other]) => !Object.hasOwn(before, other));
  const withInner = { ...blueprint, boards: { ...before, ...Object.fromEntries(copied) } };
  return { blueprint: commitBoard(withInner, key, board, at), newNodeId };
}

/** Applies a proposal as one step that can be undone. */
export function withProposal(
  blueprint: StoredBlueprint,
  proposal: BlueprintProposal,
  at: string,
): ProposalOutcome & { blueprint: StoredBlueprint } {
  const { boards } = blueprint;
  const { boardKey } = proposal;
  const { board, applied, skipped } = applyProposal(existingBoard(boards, boardKey), proposal, randomUUID);
  assertBoardFits(boards, boardKey, board);
  return { blueprint: commitBoard(blueprint, boardKey, board, at), applied, skipped };
}

/**
 * Prepares a proposal for the queue. Replaces names with ids, because the user may rename nodes in the meantime. Also
 * returns the changes that won't be possible once all earlier proposals in the queue are applied, because the agent may
 * be gone when the user accepts this proposal.
 */
export function queuedProposal(
  { boards, proposals }: StoredBlueprint,
  asked: BlueprintProposal,
): { proposal: BlueprintProposal; skipped: string[] } {
  const { boardKey } = asked;
  const now = ownValue(boards, boardKey);
  if (!now) return { proposal: asked, skipped: [`Board not found: ${boardKey}`] };
  const before = proposals.filter((other) => other.boardKey === boardKey);
  const board = before.reduce((drawn, other) => applyProposal(drawn, other, randomUUID).board, now);
  return { proposal: resolveNodeIds(now, asked), skipped: applyProposal(board, asked, randomUUID).skipped };
}

function existingBoard(boards: StoredBlueprint["boards"], key: string) {
  const board = ownValue(boards, key);
  if (!board) throw new Error(`Board not found: ${key}`);
  return board;
}

/** Returns a proposal from the queue, and the blueprint without it. */
export function takeProposal(
  blueprint: StoredBlueprint,
  id: string,
): { blueprint: StoredBlueprint; proposal: BlueprintProposal } {
  const proposal = blueprint.proposals.find((other) => other.id === id);
  if (!proposal) throw new RpcError("NOT_FOUND", "Proposal not found");
  const proposals = blueprint.proposals.filter((other) => other !== proposal);
  return { blueprint: { ...blueprint, proposals }, proposal };
}
