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
import { type BoardSelection, freePlaceAt } from "../model/drawn-board.js";
import type { Point } from "../model/edge-path.js";
import { BendContext } from "./bend-handle.js";
import { canvasSettings } from "./canvas-settings.js";
import { useTextColors } from "./text-colors.js";

export type { BoardSelection };

export interface BoardCanvasHandle {
  /** Where a new node stands in the middle of what is visible, in canvas pixels. */
  centre(): Point;
  /** Shows the whole board, or these nodes, no larger than now. */
  fit(nodeIds?: readonly string[]): void;
}

export interface BoardCanvasProps {
  blueprint: Blueprint;
  boardKey: string;
  /** For as long as nothing may be changed. The focus stays where it is. */
  readOnly?: boolean;
  selected?: BoardSelection;
  onSelect?: (selection: BoardSelection) => void;
  /** After each edit that the user makes on the canvas: once the mouse button is up, or a key was pressed. */
  onChange?: DrawingOwner["onChange"];
  onOpenNode?: (nodeId: string) => void;
  /** The id is that of one of the user's own types. */
  onDropType?: (type: BlueprintNodeType, position: Point, customTypeId?: string) => void;
  ref?: Ref<BoardCanvasHandle>;
}

const GRID: SnapGrid = [16, 16];
const EMPTY_BOARD: BlueprintBoard = { nodes: [], edges: [] };
const NOTHING: BoardSelection = { nodes: [], edges: [] };
/** From here on the names of parts can be read. */
const READABLE_ZOOM = 0.7;

const ignore = () => {};
const refuse = () => false;

/** A board that the user works on. */
export function BoardCanvas(props: BoardCanvasProps) {
  // Each board has a canvas of its own, which opens with all of it in view.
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
  // The ends of a chosen line can be taken elsewhere. Those of others would take presses that begin a new one.
  const edges = useMemo(
    () => drawnEdges.map((edge) => (edge.selected ? { ...edge, reconnectable: true, zIndex: 1 } : edge)),
    [drawnEdges],
  );

  // The first node of an empty board stays where it was put.
  const [hasNodes] = useState(board.nodes.length > 0);
  const element = useRef<HTMLDivElement>(null);
  const [flow, setFlow] = useState<ReactFlowInstance<CanvasNode, CanvasEdge> | null>(null);
  useImperativeHandle(props.ref, () => ({
    centre: () => {
      const { x, y, width, height } = element.current?.getBoundingClientRect() ?? new DOMRect();
      const middle = flow?.screenToFlowPosition({ x: x + width / 2, y: y + height / 2 });
      return freePlaceAt(middle ?? { x: 0, y: 0 }, drawing.get().nodes);
    },
    fit: (nodeIds) => {
      const maxZoom = Math.max(flow?.getZoom() ?? 0, READABLE_ZOOM);
      const options = { nodes: nodeIds?.map((id) => ({ id })), minZoom: READABLE_ZOOM, maxZoom };
      void flow?.fitView(nodeIds ? options : canvasSettings.fitViewOptions);
    },
  }));

  const isAnySelected = selected.nodes.length + selected.edges.length > 0;
  /** Before the library, which takes the focus away at Escape, and moves nodes before it asks. */
  const onKeyDownCapture = (event: KeyboardEvent) => {
    const isTaken = event.key === "Escape" ? takeEscape() : readOnly && event.key.startsWith("Arrow");
    if (!isTaken) return;
    event.preventDefault();
    event.stopPropagation();
  };
  /** One thing for each press. The rest of the page has its turn when there is nothing left here. */
  const takeEscape = (): boolean => {
    if (drawing.dropConnection()) {
      // The library has no other way to end a line.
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
        // The lines of a chosen node would lie over their own labels.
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
