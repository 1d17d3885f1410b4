import { ReactFlow } from "@xyflow/react";
import { useEffect, useEffectEvent, useId, useMemo, useRef } from "react";
import { ownValue } from "../../../common/json.js";
import type { Blueprint } from "../../../common/records/blueprint.js";
import { type CanvasEdge, type CanvasNode, toCanvasElements } from "../model/canvas-elements.js";
import { canvasSettings } from "./canvas-settings.js";
import { useTextColors } from "./text-colors.js";

interface BoardViewProps {
  blueprint: Pick<Blueprint, "boards" | "customTypes">;
  boardKey: string;
  /** The size of the view, in pixels. */
  width: number;
  height: number;
  /** Whether the user can move and zoom the board. */
  interactive?: boolean;
  /** Called once, when the whole board is drawn or after a timeout. */
  onInit?: () => void;
  onOpenNode?: (nodeId: string) => void;
}

const MAX_WAIT_MS = 2_500;

/** A board that can only be viewed. */
export function BoardView(props: BoardViewProps) {
  const { blueprint, boardKey, width, height, interactive = false, onInit, onOpenNode } = props;
  const { boards, customTypes } = blueprint;
  const board = ownValue(boards, boardKey);
  const elements = useMemo(() => toCanvasElements(board, boards, customTypes), [board, boards, customTypes]);
  const view = useRef<HTMLDivElement>(null);

  const hasOnInit = onInit !== undefined;
  const isDrawn = useEffectEvent(() => view.current !== null && isBoardDrawn(view.current, elements));
  const reportDrawn = useEffectEvent(() => onInit?.());
  useEffect(() => {
    if (!hasOnInit) return;
    const start = performance.now();
    let frame = requestAnimationFrame(function check() {
      if (isDrawn() || performance.now() - start >= MAX_WAIT_MS) reportDrawn();
      else frame = requestAnimationFrame(check);
    });
    return () => cancelAnimationFrame(frame);
  }, [hasOnInit]);

  return (
    <div ref={view} style={{ width, height }}>
      <ReactFlow<CanvasNode, CanvasEdge>
        {...canvasSettings}
        id={useId()}
        style={useTextColors()}
        nodes={elements.nodes}
        edges={elements.edges}
        // Set the size from the start, so that the whole board is in view when it is first drawn.
        width={width}
        height={height}
        nodesDraggable={false}
        nodesConnectable={false}
        nodesFocusable={false}
        edgesFocusable={false}
        elementsSelectable={false}
        selectionKeyCode={null}
        multiSelectionKeyCode={null}
        zoomActivationKeyCode={null}
        panOnDrag={interactive}
        zoomOnScroll={interactive}
        zoomOnPinch={interactive}
        zoomOnDoubleClick={false}
        preventScrolling={interactive}
        // If nodes can't be selected or dragged, the library only reports double-clicks when there is also a handler
        // for clicks.
        onNodeClick={onOpenNode && ignoreClick}
        onNodeDoubleClick={onOpenNode && ((_, { id }) => onOpenNode(id))}
      />
    </div>
  );
}

const ignoreClick = () => {};

/**
 * Whether the whole board is drawn. Checks the paths of the lines, because nodes and lines exist before their positions
 * are known.
 */
function isBoardDrawn(view: HTMLElement, { nodes, edges }: { nodes: unknown[]; edges: unknown[] }): boolean {
  if (edges.length === 0) return nodes.length === 0 || view.querySelector(".react-flow__node") !== null;
  const lines = [...view.querySelectorAll(".react-flow__edge-path")];
  return lines.length >= edges.length && lines.every((line) => line.getAttribute("d"));
}
