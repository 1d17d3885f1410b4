import type { EdgeMarker } from "@xyflow/react";
import type { EdgeArrow } from "../../../common/lab/vocabulary.js";
import type { BlueprintEdge } from "../../../common/records/blueprint.js";
import { lineColorOf } from "./tables.js";

const ARROWHEAD_SIZE = 18;

export interface ArrowMarkers {
  markerStart?: EdgeMarker;
  markerEnd?: EdgeMarker;
}

/** The arrowheads of a connection, in the colour of its line. */
export function arrowMarkers(arrow: EdgeArrow, color: BlueprintEdge["color"]): ArrowMarkers {
  const size = ARROWHEAD_SIZE;
  const marker: EdgeMarker = { type: "arrowclosed", width: size, height: size, color: lineColorOf(color) };
  if (arrow === "none") return {};
  return arrow === "forward" ? { markerEnd: marker } : { markerStart: marker, markerEnd: marker };
}

/** What the user can change in an existing connection. */
export type EdgePatch = Partial<Omit<BlueprintEdge, "id" | "source" | "target">>;

export function applyEdgePatch(edge: BlueprintEdge, patch: EdgePatch): BlueprintEdge {
  return { ...edge, ...patch };
}

/** Reverses a connection, and keeps its kind of arrow. */
export function flipEdge(edge: BlueprintEdge): BlueprintEdge {
  return { ...edge, source: edge.target, target: edge.source };
}
