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

/** The settings that all canvases of the Lab share. */
export const canvasSettings = {
  className: "lab-canvas",
  nodeTypes,
  edgeTypes,
  ariaLabelConfig,
  connectionMode: ConnectionMode.Loose,
  fitView: true,
  // Otherwise a board with a single node would fill the window.
  fitViewOptions: { maxZoom: 1.25 },
  // With the library's default of 0.5, large boards wouldn't fit.
  minZoom: 0.05,
  proOptions: { hideAttribution: true },
  // The editor handles the Delete key itself, and the space bar must work in the element that has the focus.
  deleteKeyCode: null,
  panActivationKeyCode: null,
};
