/*
 * Shows the form for the selected node or edge, or a hint if there is none. The selection is just
 * a kind and an id, and the item is looked up in the board on each render. Callbacks for the whole
 * board are narrowed to that item here: an edit of one node or edge is wrapped into an edit of the
 * board before it goes to the parent.
 */
import type { BlueprintBoard, BlueprintEdge, BlueprintNode } from "../../../common/records/blueprint.js";
import { editEdge, editNode } from "../model/board-edits.js";
import { EdgeFields } from "./edge-fields.js";
import { NodeFields } from "./node-fields.js";

/** The node or edge that can be edited. Null if none or several are selected. */
export type Selected = { kind: "node" | "edge"; id: string } | null;

export interface InspectorProps {
  board: BlueprintBoard;
  selected: Selected;
  /** A node that was just added. Its name field gets the focus. */
  newNodeId: string | null;
  onEdit: (edit: (board: BlueprintBoard) => BlueprintBoard) => void;
  onNamed: () => void;
  onConnect: (from: string, to: string) => void;
  onOpenNode: (id: string) => void;
  onDuplicateNode: (id: string) => void;
  onDeleteNode: (node: BlueprintNode) => void;
  onDeleteEdge: (edge: BlueprintEdge) => void;
}

/**
 * Both forms are keyed by the item's id. Another selection therefore mounts a fresh form, and
 * things like autofocus or the nameless state of NodeFields don't carry over from the previous
 * item.
 */
export function Inspector(props: InspectorProps) {
  const { board, selected, newNodeId, onEdit } = props;
  // False if no node is selected, and undefined if the id isn't on the board, for example after a
  // deletion. Both lead to the hint.
  const node = selected?.kind === "node" && board.nodes.find(({ id }) => id === selected.id);
  const edge = selected?.kind === "edge" && board.edges.find(({ id }) => id === selected.id);
  return (
    <section
      aria-label="Inspector"
      data-blueprint-inspector=""
      data-help="lab#inspector"
      className="grid grid-cols-[repeat(auto-fit,minmax(14rem,1fr))] items-start gap-3.5 p-3"
    >
      {!node && !edge && <p className="text-muted">Select a node or edge to edit it.</p>}
      {node && (
        <NodeFields
          key={node.id}
          node={node}
          isNew={node.id === newNodeId}
          onEdit={(edit) => onEdit((now) => editNode(now, node.id, edit))}
          onNamed={props.onNamed}
          others={board.nodes.filter((other) => other !== node)}
          onConnect={(to) => props.onConnect(node.id, to)}
          onOpen={() => props.onOpenNode(node.id)}
          onDuplicate={() => props.onDuplicateNode(node.id)}
          onDelete={() => props.onDeleteNode(node)}
        />
      )}
      {edge && (
        <EdgeFields
          key={edge.id}
          edge={edge}
          onEdit={(edit) => onEdit((now) => editEdge(now, edge.id, edit))}
          onDelete={() => props.onDeleteEdge(edge)}
        />
      )}
    </section>
  );
}
