import {
  Background,
  Controls,
  MiniMap,
  ReactFlow,
  type ReactFlowInstance,
  type SnapGrid,
} from "@xyflow/react";
import {
  type DragEvent,
  type KeyboardEvent,
  type Ref,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { ownValue } from "../../../common/json.js";
import type { BlueprintNodeType } from "../../../common/lab/node-types.js";
import type { Blueprint, BlueprintBoard } from "../../../common/records/blueprint.js";
import { useKeptState } from "../../shell/kept-state.js";
import { BoardDrawing, type DrawingOwner } from "../model/board-drawing.js";
import { type CanvasEdge, type CanvasNode, toCanvasElements } from "../model/canvas-elements.js";
import { readOfferedType } from "../model/drag-data.js";
import { type BoardSelection, findFreePosition } from "../model/drawn-board.js";
import type { Point } from "../model/edge-path.js";
import { BendContext } from "./bend-handle.js";
import { canvasSettings } from "./canvas-settings.js";
import { useTextColors } from "./text-colors.js";

export type { BoardSelection };

export interface BoardCanvasHandle {
  /** Returns a free position for a new node, near the middle of the visible area, in canvas pixels. */
  centre(): Point;
  /** Shows the whole board, or the given nodes in a readable size. */
  fit(nodeIds?: readonly string[]): void;
}

export interface BoardCanvasProps {
  blueprint: Blueprint;
  boardKey: string;
  /** Whether the board can't be changed at the moment. The canvas keeps the keyboard focus in the meantime. */
  readOnly?: boolean;
  selected?: BoardSelection;
  onSelect?: (selection: BoardSelection) => void;
  /** Called after each edit on the canvas, once the mouse button is released or a key was pressed. */
  onChange?: DrawingOwner["onChange"];
  onOpenNode?: (nodeId: string) => void;
  /** `customTypeId` is only given for one of the user's own types. */
  onDropType?: (type: BlueprintNodeType, position: Point, customTypeId?: string) => void;
  ref?: Ref<BoardCanvasHandle>;
}

const GRID: SnapGrid = [16, 16];
const EMPTY_BOARD: BlueprintBoard = { nodes: [], edges: [] };
const NOTHING: BoardSelection = { nodes: [], edges: [] };
/** The smallest zoom at which the names of parts are readable. */
const READABLE_ZOOM = 0.7;

const ignore = () => {};
const refuse = () => false;

/** A board that the user can edit. */
export function BoardCanvas(props: BoardCanvasProps) {
  // Each board gets its own canvas, which starts with the whole board in view.
  return <OpenCanvas key={`${props.blueprint.id} ${props.boardKey}`} {...props} />;
}

function OpenCanvas(props: BoardCanvasProps) {
  const { blueprint, boardKey, readOnly = false, selected = NOTHING } = props;
  const { onSelect = ignore, onChange = refuse, onOpenNode = ignore } = props;
  const { boards, customTypes } = blueprint;
  const board = ownValue(boards, boardKey) ?? EMPTY_BOARD;
  const stored = useMemo(() => toCanvasElements(board, boards, customTypes), [board, boards, customTypes]);
  const owner: DrawingOwner = { board, stored, selected, isHeld: readOnly, onSelect, onChange, onOpenNode };
  const [drawing] = useState(() => new BoardDrawing(owner));
  useLayoutEffect(() => drawing.follow(owner));

  const drawnEdges = useKeptState(drawing, ({ edges }) => edges);
  // Only the selected line can be reconnected. The ends of other lines would catch the clicks that start a new line.
  const edges = useMemo(
    () => drawnEdges.map((edge) => (edge.selected ? { ...edge, reconnectable: true, zIndex: 1 } : edge)),
    [drawnEdges],
  );

  // Only fit the view to a board that already has nodes. The first node of an empty board must stay where the user put
  // it.
  const [hasNodes] = useState(board.nodes.length > 0);
  const element = useRef<HTMLDivElement>(null);
  const [flow, setFlow] = useState<ReactFlowInstance<CanvasNode, CanvasEdge> | null>(null);
  useImperativeHandle(props.ref, () => ({
    centre: () => {
      const { x, y, width, height } = element.current?.getBoundingClientRect() ?? new DOMRect();
      const middle = flow?.screenToFlowPosition({ x: x + width / 2, y: y + height / 2 });
      return findFreePosition(middle ?? { x: 0, y: 0 }, drawing.get().nodes);
    },
    fit: (nodeIds) => {
      const maxZoom = Math.max(flow?.getZoom() ?? 0, READABLE_ZOOM);
      const options = { nodes: nodeIds?.map((id) => ({ id })), minZoom: READABLE_ZOOM, maxZoom };
      void flow?.fitView(nodeIds ? options : canvasSettings.fitViewOptions);
    },
  }));

  const isAnySelected = selected.nodes.length + selected.edges.length > 0;
  /**
   * Runs before the library handles the key. The library would remove the focus on Escape, and move nodes on an arrow
   * key even though the board can't be changed.
   */
  const onKeyDownCapture = (event: KeyboardEvent) => {
    const isTaken = event.key === "Escape" ? takeEscape() : readOnly && event.key.startsWith("Arrow");
    if (!isTaken) return;
    event.preventDefault();
    event.stopPropagation();
  };
  /**
   * Cancels the line that is being drawn, or else clears the selection. Returns false if there was neither, so that the
   * rest of the page handles Escape.
   */
  const takeEscape = (): boolean => {
    if (drawing.dropConnection()) {
      // Simulate the release of the mouse button, because the library has no other way to cancel a line.
      document.dispatchEvent(new MouseEvent("mouseup"));
      return true;
    }
    if (isAnySelected) onSelect(NOTHING);
    else drawing.keepSelection(true);
    return isAnySelected;
  };
  const onDrop = (event: DragEvent) => {
    event.preventDefault();
    const offered = readOfferedType(event.dataTransfer);
    const position = flow?.screenToFlowPosition({ x: event.clientX, y: event.clientY });
    if (offered && position) props.onDropType?.(offered.type, position, offered.customTypeId);
  };
  return (
    <BendContext value={drawing}>
      <ReactFlow<CanvasNode, CanvasEdge>
        {...canvasSettings}
        fitView={hasNodes}
        ref={element}
        id={useId()}
        style={useTextColors()}
        data-help="lab#canvas"
        nodes={useKeptState(drawing, ({ nodes }) => nodes)}
        edges={edges}
        onNodesChange={drawing.onNodesChange}
        onEdgesChange={drawing.onEdgesChange}
        onConnectStart={drawing.onConnectStart}
        onConnect={drawing.onConnect}
        onConnectEnd={drawing.onConnectEnd}
        onReconnect={drawing.onReconnect}
        onInit={setFlow}
        reconnectRadius={6}
        edgesReconnectable={false}
        // Otherwise the lines of a selected node would cover their own labels.
        elevateEdgesOnSelect={false}
        edgesFocusable={false}
        connectOnClick={false}
        snapToGrid
        snapGrid={GRID}
        onNodeDoubleClick={drawing.onNodeDoubleClick}
        tabIndex={-1}
        onKeyDownCapture={onKeyDownCapture}
        onKeyDown={() => drawing.keepSelection(false)}
        onDragOver={(event) => {
          event.preventDefault();
          event.dataTransfer.dropEffect = "move";
        }}
        onDrop={onDrop}
      >
        <Background gap={GRID} size={1} />
        <MiniMap pannable zoomable width={160} height={112} />
        <Controls showInteractive={false} fitViewOptions={canvasSettings.fitViewOptions} />
      </ReactFlow>
    </BendContext>
  );
}
