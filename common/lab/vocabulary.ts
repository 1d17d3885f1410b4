/** The shapes, colours, lines and other values that a board can use, in the order in which they are listed. */

export const BLUEPRINT_SHAPES = [
  "card",
  "browser",
  "pill",
  "hexagon",
  "cylinder",
  "pipe",
  "chip",
  "cloud",
  "sticky",
  "shield",
  "diamond",
] as const;
export type BlueprintShape = (typeof BLUEPRINT_SHAPES)[number];

export const BLUEPRINT_COLORS = [
  "sky",
  "cyan",
  "blue",
  "violet",
  "fuchsia",
  "rose",
  "orange",
  "amber",
  "emerald",
  "lime",
  "slate",
] as const;
export type BlueprintColor = (typeof BLUEPRINT_COLORS)[number];

export const COLOR_VALUES: Readonly<Record<BlueprintColor, string>> = {
  sky: "#38bdf8",
  cyan: "#22d3ee",
  blue: "#60a5fa",
  violet: "#a78bfa",
  fuchsia: "#e879f9",
  rose: "#fb7185",
  orange: "#fb923c",
  amber: "#fbbf24",
  emerald: "#34d399",
  lime: "#a3e635",
  slate: "#94a3b8",
};

export const BLUEPRINT_DOMAINS = [
  "system",
  "frontend",
  "api",
  "service",
  "data",
  "messaging",
  "flow",
] as const;
export type BlueprintDomain = (typeof BLUEPRINT_DOMAINS)[number];

export const EDGE_ARROWS = ["forward", "both", "dual", "none"] as const;
export type EdgeArrow = (typeof EDGE_ARROWS)[number];

export const EDGE_SHAPES = ["curved", "elbow", "straight"] as const;
export type EdgeShape = (typeof EDGE_SHAPES)[number];

export const LINE_STYLES = ["solid", "dashed", "dotted"] as const;
export type LineStyle = (typeof LINE_STYLES)[number];

/** The dash pattern of each line style. A solid line has none. */
export const DASH_PATTERNS: Readonly<Partial<Record<LineStyle, string>>> = { dashed: "6 4", dotted: "1 4" };

export const NODE_SIDES = ["top", "right", "bottom", "left"] as const;
export type NodeSide = (typeof NODE_SIDES)[number];
