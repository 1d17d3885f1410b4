import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { ownValue } from "../../../common/json.js";
import { type Boards, ROOT_BOARD } from "../../../common/lab/board-tree.js";
import type {
  Blueprint,
  BlueprintBoard,
  BlueprintEdge,
  BlueprintNode,
} from "../../../common/records/blueprint.js";
import { counted } from "../../kit/counted.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { server } from "../../kit/rpc.js";
import { showToast, withdrawToast } from "../../kit/toast-store.js";
import { useKeptState } from "../../shell/kept-state.js";
import { pageCache } from "../../shell/page-cache.js";
import type { BoardSelection } from "../canvas/board-canvas.js";
import { newNode, type PaletteType, withoutEdge, withoutNode } from "../model/board-edits.js";
import { boardName } from "../model/board-path.js";
import { newEdge } from "../model/new-edge.js";
import type { OpenBlueprint } from "../model/open-blueprint.js";
import type { Selected } from "./inspector.js";

const NOTHING: BoardSelection = { nodes: [], edges: [] };

/**
 * Returns everything that can be done to one board. Edits are visible at once. Changes that the server makes are
 * visible after its response.
 */
export function useBoardEditor(
  lab: OpenBlueprint,
  blueprint: Blueprint,
  boardKey: string,
  /**
   * Called with the ids of the nodes that an accepted proposal has added. The page must then scroll to them, because
   * they are below all others.
   */
  onAccepted: (nodeIds: string[]) => void,
) {
  const board = useKeptState(lab, () => lab.boardOf(boardKey));
  const isHeld = useKeptState(lab, (state) => state.isHeld);
  const [selection, select] = useState(NOTHING);
  const [busyProposal, setBusyProposal] = useState<string | null>(null);
  useLayoutEffect(() => lab.openBoard(boardKey), [lab, boardKey]);
  /**
   * The board as it was right after a proposal was accepted. The notice about that offers Ctrl+Z, so it disappears when
   * the board changes again.
   */
  const accepted = useRef<BlueprintBoard | null>(null);
  const notice = `accepted ${lab.id}`;
  useEffect(() => {
    if (accepted.current && board !== accepted.current) withdrawToast(notice);
  }, [board, notice]);
  useEffect(() => () => withdrawToast(notice), [notice]);

  const at = { blueprintId: lab.id, boardKey };
  const recordOf = (answer: { blueprint: Blueprint }) => answer.blueprint;
  const edit = (change: (board: BlueprintBoard) => BlueprintBoard) =>
    lab.changeBoard(boardKey, change(lab.boardOf(boardKey)));

  const undo = async () => {
    const send = () => server.blueprint.undo.mutate(at);
    if ((await lab.revise(send, recordOf, "Failed to undo", boardKey))?.undone) select(NOTHING);
  };
  const redo = async () => {
    const send = () => server.blueprint.redo.mutate(at);
    if ((await lab.revise(send, recordOf, "Failed to redo"))?.redone) select(NOTHING);
  };

  /**
   * Accepts or rejects a proposal with `work`, and marks it as busy in the meantime. Then selects the nodes that it has
   * added, and updates the counts in the library.
   */
  const decide = async (
    proposalId: string,
    work: (input: { blueprintId: string; proposalId: string }) => Promise<unknown>,
  ) => {
    setBusyProposal(proposalId);
    const known = new Set(lab.boardOf(boardKey).nodes.map(({ id }) => id));
    if ((await work({ blueprintId: lab.id, proposalId })) !== null) {
      const nodes = lab.boardOf(boardKey).nodes.flatMap(({ id }) => (known.has(id) ? [] : id));
      select({ nodes, edges: [] });
      if (nodes.length > 0) onAccepted(nodes);
    }
    setBusyProposal(null);
    void pageCache.blueprint.listAll.invalidate();
  };

  const removeNode = async ({ id, name }: BlueprintNode) => {
    const hasInternals = ownValue(blueprint.boards, id) !== undefined;
    const question = `Delete "${name}"? This also deletes its internal blueprint.`;
    const options = { title: "Delete node", confirmLabel: "Delete", danger: true };
    if (hasInternals && !(await confirmDialog(question, options))) return;
    edit((now) => withoutNode(now, id));
    select((now) => (now.nodes.includes(id) ? NOTHING : now));
  };

  return {
    board,
    isHeld,
    selection,
    selected: onlyOneOf(selection),
    select,
    edit,
    busyProposal,
    undoSteps: ownValue(blueprint.undo, boardKey)?.length ?? 0,
    redoSteps: ownValue(blueprint.redo, boardKey)?.length ?? 0,
    undo: () => void undo(),
    redo: () => void redo(),
    /** Returns the id of the new node. Null if it can't be added, for example because the board is full. */
    add: (item: PaletteType, point: { x: number; y: number }): string | null => {
      const node = newNode(item, point);
      if (!edit((now) => ({ ...now, nodes: [...now.nodes, node] }))) return null;
      select({ nodes: [node.id], edges: [] });
      return node.id;
    },
    connect: (from: string, to: string) => {
      const edge = newEdge(lab.boardOf(boardKey), from, to);
      if (edit((now) => ({ ...now, edges: [...now.edges, edge] }))) select({ nodes: [], edges: [edge.id] });
    },
    duplicate: async (nodeId: string) => {
      const send = () => server.blueprint.duplicateNode.mutate({ ...at, nodeId });
      const answer = await lab.revise(send, recordOf, "Failed to duplicate");
      // If the user has selected something else in the meantime, it stays selected.
      if (answer) select((now) => (now === selection ? { nodes: [answer.newNodeId], edges: [] } : now));
    },
    removeNode: (node: BlueprintNode) => void removeNode(node),
    removeEdge: ({ id }: BlueprintEdge) => {
      edit((now) => withoutEdge(now, id));
      select((now) => (now.edges.includes(id) ? NOTHING : now));
    },
    accept: (id: string) =>
      void decide(id, async (input) => {
        const send = () => server.blueprint.acceptProposal.mutate(input);
        const target = blueprint.proposals.find((proposal) => proposal.id === id)?.boardKey ?? boardKey;
        const answer = await lab.revise(send, recordOf, "Failed to accept the proposal");
        // Undo only affects the open board, so for another board the notice must not offer it.
        const other = target === boardKey ? null : boardLabel(blueprint.boards, target);
        if (answer) showAccepted(answer, other, notice);
        accepted.current = lab.boardOf(boardKey);
        return answer;
      }),
    reject: (id: string) =>
      void decide(id, (input) =>
        lab.revise(
          () => server.blueprint.rejectProposal.mutate(input),
          (record) => record,
          "Failed to reject the proposal",
        ),
      ),
  };
}

function onlyOneOf({ nodes, edges }: BoardSelection): Selected {
  const [id] = [...nodes, ...edges];
  if (id === undefined || nodes.length + edges.length > 1) return null;
  return { kind: nodes.length > 0 ? "node" : "edge", id };
}

const boardLabel = (boards: Boards, key: string) =>
  key === ROOT_BOARD ? boardName(boards, key) : `"${boardName(boards, key)}"`;

/**
 * Shows what an accepted proposal has changed. `elsewhere` is the name of the changed board, or null if that is the
 * open one.
 */
function showAccepted(
  { applied, skipped }: { applied: string[]; skipped: string[] },
  elsewhere: string | null,
  key: string,
): void {
  if (skipped.length === 0) {
    const rest = elsewhere === null ? " — Ctrl+Z undoes it." : ` on ${elsewhere}.`;
    showToast(`Applied ${counted(applied.length, "change")}${rest}`, "success", { key });
  } else {
    showToast(`Applied ${applied.length}, skipped ${skipped.length}: ${skipped.join("; ")}`, "warn");
  }
}
