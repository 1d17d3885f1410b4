import { type AriaLabelConfig, ConnectionMode, type EdgeTypes, type NodeTypes } from "@xyflow/react";
import { BoardEdge } from "./board-edge.js";
import { BoardNode } from "./board-node.js";
import "./canvas.css";

const nodeTypes: NodeTypes = { blueprint: BoardNode };
const edgeTypes: EdgeTypes = { blueprint: BoardEdge };

const ariaLabelConfig: Partial<AriaLabelConfig> = {
  "controls.ariaLabel": "Zoom",
  "controls.zoomIn.ariaLabel": "Zoom in",
  "controls.zoomOut.ariaLabel": "Zoom out",
  "controls.fitView.ariaLabel": "Fit to view",
  "minimap.ariaLabel": "Map of the board",
};

/** What all canvases of the Lab share. */
export const canvasSettings = {
  className: "lab-canvas",
  nodeTypes,
  edgeTypes,
  ariaLabelConfig,
  connectionMode: ConnectionMode.Loose,
  fitView: true,
  // A board of one node need not fill the window.
  fitViewOptions: { maxZoom: 1.25 },
  // At the library's own limit of one half, large boards don't fit.
  minZoom: 0.05,
  proOptions: { hideAttribution: true },
  // The board's own keys delete, and the space bar belongs to whatever has the focus.
  deleteKeyCode: null,
  panActivationKeyCode: null,
};
