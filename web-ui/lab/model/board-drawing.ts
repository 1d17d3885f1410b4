import { replaceEqualDeep } from "@tanstack/react-query";
import type { Connection, EdgeChangeset, NodeChange, NodeChangeset } from "@xyflow/react";
import { MAX_BEND } from "../../../common/lab/limits.js";
import type { BlueprintBoard } from "../../../common/records/blueprint.js";
import { KeptState } from "../../shell/kept-state.js";
import { type CanvasEdge, type CanvasElements, type CanvasNode, toStoredBoard } from "./canvas-elements.js";
import {
  type BoardSelection,
  type DrawnBoard,
  followBoard,
  redrawn,
  selectionOf,
  withSelection,
} from "./drawn-board.js";
import type { Bend } from "./edge-path.js";

/** The component that the canvas draws for. */
export interface DrawingOwner {
  board: BlueprintBoard;
  /** The board's nodes and edges as the canvas draws them. */
  stored: CanvasElements;
  selected: BoardSelection;
  /** Whether the user can't change anything at the moment. */
  isHeld: boolean;
  onSelect: (selection: BoardSelection) => void;
  /** Returns false if the board stays as it was. `began` is the board as it was when the user started the change. */
  onChange: (board: BlueprintBoard, began: BlueprintBoard) => boolean;
  onOpenNode: (nodeId: string) => void;
}

/**
 * A board while the user works on it. During a drag, only the canvas shows the change, and the board itself changes
 * once the user lets go. The functions in here must stay the same, otherwise the canvas would draw all nodes again.
 */
export class BoardDrawing extends KeptState<DrawnBoard> {
  private line: "none" | "drawn" | "dropped" = "none";
  private isSelectionKept = false;
  /** The board that the canvas was drawn from. During a drag, newer versions have to wait. */
  private began: BlueprintBoard;

  constructor(private owner: DrawingOwner) {
    const { stored, selected } = owner;
    super(withSelection({ ...stored, stored, isInHand: false }, selected));
    this.began = owner.board;
  }

  follow(owner: DrawingOwner): void {
    const drawn = this.get();
    const followed = followBoard(drawn, owner.stored, owner.isHeld);
    // Only take over a selection that the owner has changed, because an unchanged one may be older than the canvas's
    // own.
    const isNewlyChosen = owner.selected !== this.owner.selected;
    const next = isNewlyChosen ? withSelection(followed, owner.selected) : followed;
    this.owner = owner;
    if (!next.isInHand) this.began = owner.board;
    if (next !== drawn) this.change(next);
  }

  readonly onNodesChange = (changes: NodeChangeset<CanvasNode>): void => {
    const list = changes.toArray();
    const isEdit = list.some(isEditOf);
    const isChoice = list.some(({ type }) => type === "select");
    if ((isEdit && this.owner.isHeld) || (isChoice && this.isSelectionKept)) return;
    this.change({ nodes: changes.applyTo(this.get().nodes), ...(isEdit && { isInHand: true }) });
    if (isChoice) this.owner.onSelect(selectionOf(this.get()));
    if (isEdit && !list.some(isUnfinished)) this.letGo();
  };

  /**
   * Ignores selections while the library handles Escape, because the library would select the node that has the focus.
   */
  keepSelection(isKept: boolean): void {
    this.isSelectionKept = isKept;
  }

  /** Only handles selections, because the canvas itself changes nothing else about connections. */
  readonly onEdgesChange = (changes: EdgeChangeset<CanvasEdge>): void => {
    this.change({ edges: changes.applyTo(this.get().edges) });
    this.owner.onSelect(selectionOf(this.get()));
  };

  readonly onNodeDoubleClick = (_: unknown, { id }: CanvasNode): void => this.owner.onOpenNode(id);

  readonly onConnectStart = (): void => {
    this.line = "drawn";
  };

  readonly onConnectEnd = (): void => {
    this.line = "none";
  };

  /** Cancels the connection that the user is drawing. Returns false if there is none. */
  dropConnection(): boolean {
    if (this.line !== "drawn") return false;
    this.line = "dropped";
    return true;
  }

  readonly onConnect = (ends: Connection): void => {
    if (this.line === "dropped") return;
    this.changeEdges((edges) => [...edges, { id: crypto.randomUUID(), type: "blueprint", ...ends }]);
    this.letGo();
  };

  readonly onReconnect = ({ id }: CanvasEdge, ends: Connection): void => {
    if (this.line === "dropped") return;
    this.changeEdges((edges) => edges.map((edge) => (edge.id === id ? { ...edge, ...ends } : edge)));
    this.letGo();
  };

  readonly onBend = (id: string, { dx, dy }: Bend): void => {
    const bend = { dx: clampBend(dx), dy: clampBend(dy) };
    this.changeEdges((edges) =>
      edges.map((edge) => (edge.id === id && edge.data ? { ...edge, data: { ...edge.data, bend } } : edge)),
    );
  };

  /**
   * Ends a drag, and reports the new board if it has changed. Otherwise, or if the change is refused, draws the newest
   * stored board.
   */
  readonly letGo = (): void => {
    const { nodes, edges, isInHand } = this.get();
    if (!isInHand) return;
    this.change({ isInHand: false });
    const { began, owner } = this;
    const next = replaceEqualDeep(began, toStoredBoard(nodes, edges));
    const isChanged = next !== began && owner.onChange(next, began);
    if (!isChanged) this.change(redrawn(this.get(), owner.stored));
  };

  private changeEdges(change: (edges: CanvasEdge[]) => CanvasEdge[]): void {
    if (!this.owner.isHeld) this.change({ edges: change(this.get().edges), isInHand: true });
  }
}

const clampBend = (distance: number) => Math.min(Math.max(distance, -MAX_BEND), MAX_BEND);

/** Whether a change edits the board. Selecting a node doesn't, and neither does measuring its size. */
function isEditOf(change: NodeChange<CanvasNode>): boolean {
  if (change.type === "select") return false;
  return change.type !== "dimensions" || change.resizing !== undefined;
}

function isUnfinished(change: NodeChange<CanvasNode>): boolean {
  if (change.type === "position") return change.dragging === true;
  return change.type === "dimensions" && change.resizing === true;
}
