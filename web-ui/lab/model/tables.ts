import { BLUEPRINT_NODE_TYPES, type BlueprintNodeType } from "../../../common/lab/node-types.js";
import {
  BLUEPRINT_DOMAINS,
  type BlueprintColor,
  type BlueprintDomain,
  type BlueprintShape,
  COLOR_VALUES,
  type EdgeArrow,
} from "../../../common/lab/vocabulary.js";
import type { IconName } from "../../kit/icon.js";

/** A fixed colour, or the theme's "accent" or "muted", which differ between the light and dark appearance. */
export type LabColor = BlueprintColor | "accent" | "muted";

export interface NodeDisplay {
  group: BlueprintDomain;
  icon: IconName;
  color: LabColor;
}

const display = (group: BlueprintDomain, icon: IconName, color: LabColor): NodeDisplay => ({
  group,
  icon,
  color,
});

/** How each type looks, and where the palette lists it. */
export const NODE_DISPLAYS: Readonly<Record<BlueprintNodeType, NodeDisplay>> = {
  frontend: display("system", "home", "sky"),
  api: display("system", "swap", "accent"),
  service: display("system", "gear", "emerald"),
  database: display("system", "folder", "orange"),
  queue: display("system", "list-check", "amber"),
  cache: display("system", "stopwatch", "violet"),
  external: display("system", "link", "slate"),
  note: display("system", "notepad", "muted"),
  custom: display("system", "sparkles", "rose"),
  page: display("frontend", "file", "sky"),
  component: display("frontend", "layers", "cyan"),
  layout: display("frontend", "diagram", "blue"),
  state: display("frontend", "clipboard", "violet"),
  hook: display("frontend", "wrench", "emerald"),
  router: display("frontend", "branch", "amber"),
  client: display("frontend", "send", "accent"),
  asset: display("frontend", "palette", "rose"),
  endpoint: display("api", "arrow-right", "accent"),
  middleware: display("api", "layers", "violet"),
  controller: display("api", "gear", "emerald"),
  auth: display("api", "shield", "rose"),
  validator: display("api", "check", "lime"),
  ratelimit: display("api", "stopwatch", "amber"),
  webhook: display("api", "bolt", "fuchsia"),
  job: display("api", "clock", "orange"),
  module: display("service", "layers", "emerald"),
  worker: display("service", "gear", "cyan"),
  scheduler: display("service", "clock", "amber"),
  handler: display("service", "bolt", "violet"),
  adapter: display("service", "swap", "blue"),
  config: display("service", "wrench", "slate"),
  table: display("data", "menu-dots", "orange"),
  view: display("data", "search", "sky"),
  index: display("data", "bookmark", "amber"),
  procedure: display("data", "play", "emerald"),
  migration: display("data", "refresh", "violet"),
  topic: display("messaging", "megaphone", "amber"),
  producer: display("messaging", "send", "emerald"),
  consumer: display("messaging", "download", "sky"),
  deadletter: display("messaging", "warning", "rose"),
  request: display("flow", "send", "sky"),
  response: display("flow", "arrow-right", "emerald"),
  dataload: display("flow", "download", "violet"),
  transform: display("flow", "swap", "cyan"),
  validate: display("flow", "check", "lime"),
  decision: display("flow", "branch", "amber"),
  error: display("flow", "warning", "rose"),
  retry: display("flow", "refresh", "orange"),
};

export const GROUP_LABELS: Readonly<Record<BlueprintDomain, string>> = {
  system: "System",
  frontend: "Frontend",
  api: "API",
  service: "Service",
  data: "Data",
  messaging: "Messaging",
  flow: "Flow",
};

/** The palette's groups in their order, each with its built-in types. */
export const PALETTE_GROUPS = BLUEPRINT_DOMAINS.map((group) => ({
  group,
  label: GROUP_LABELS[group],
  types: BLUEPRINT_NODE_TYPES.filter((type) => NODE_DISPLAYS[type].group === group),
}));

/** Returns the CSS colour for icons, lines and dots. Text needs `labTextColor` instead, so that it is readable. */
export function cssColorOf(color: LabColor): string {
  return color === "accent" || color === "muted" ? `var(--color-${color})` : COLOR_VALUES[color];
}

/**
 * The colour of connections that have none of their own. The theme's hairlines would hardly be visible on the canvas.
 */
export const DEFAULT_LINE_COLOR = "var(--color-contrast-border)";

export function lineColorOf(color: BlueprintColor | null): string {
  return color ? COLOR_VALUES[color] : DEFAULT_LINE_COLOR;
}

export interface ShapeSize {
  /** The width of nodes that the user hasn't resized. */
  width: number;
  /** The CSS padding that keeps the text inside the drawn outline. */
  padding: string;
}

/** The default width and the padding of each shape, in canvas pixels. */
export const SHAPE_SIZES: Readonly<Record<BlueprintShape, ShapeSize>> = {
  card: { width: 192, padding: "10px 12px" },
  browser: { width: 192, padding: "10px 12px" },
  pill: { width: 192, padding: "10px 20px" },
  sticky: { width: 192, padding: "10px 12px" },
  chip: { width: 192, padding: "10px 20px" },
  cylinder: { width: 192, padding: "24px 16px 14px" },
  pipe: { width: 208, padding: "14px 24px" },
  hexagon: { width: 224, padding: "12px 32px" },
  cloud: { width: 224, padding: "28px 36px 16px" },
  shield: { width: 224, padding: "10px 32px 24px" },
  diamond: { width: 256, padding: "28px 64px" },
};

/** The arrows of connections that are listed as text. */
export const ARROW_GLYPHS: Readonly<Record<EdgeArrow, string>> = {
  forward: "→",
  both: "↔",
  dual: "⇄",
  none: "—",
};

/** The icons for the user's own types. The first one is the default. */
export const CUSTOM_TYPE_ICONS = [
  ...["sparkles", "bolt", "gear", "layers", "folder", "file", "clock", "branch"],
  ...["link", "shield", "swap", "send", "download", "search", "bookmark", "megaphone"],
  ...["wrench", "clipboard", "diagram", "palette", "play", "star", "pin", "lock"],
] as const satisfies readonly IconName[];
