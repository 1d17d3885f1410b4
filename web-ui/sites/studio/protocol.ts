import { isObject, textOf } from "../../../common/json.js";

/** The messages that the editor in the frame may send. Each has `v` 1, a type, and fields of its own. */
export const EDITOR_MESSAGES = [
  "editor:ready",
  "editor:documentChanged",
  "editor:exportDone",
  "editor:pageEdited",
  "editor:generate",
  "editor:requestAsset",
  "editor:syncDesigns",
  "editor:republish",
  "editor:openCard",
  "editor:resolveThread",
  "editor:agent",
  "editor:agentEditApplied",
  "editor:error",
] as const;

export interface EditorMessage {
  type: (typeof EDITOR_MESSAGES)[number];
  [field: string]: unknown;
}

/** The part of a message event that shows who sent it. */
export interface FrameMessage {
  origin: string;
  source: unknown;
  data: unknown;
}

/**
 * Returns a message from the editor. Null if it comes from anywhere else, because any page may post messages to this
 * one.
 */
export function editorMessage(
  { origin, source, data }: FrameMessage,
  editorOrigin: string,
  frame: unknown,
): EditorMessage | null {
  if (origin !== editorOrigin || !frame || source !== frame || !isObject(data) || data.v !== 1) return null;
  const type = EDITOR_MESSAGES.find((known) => known === data.type);
  return type ? { ...data, type } : null;
}

/** An export that the studio has written into a folder of its own. */
export interface StudioExport {
  designId: string;
  dir: string;
  name: string;
  regions: number;
}

export function exportOf({ designId, dir, regions }: EditorMessage): StudioExport | null {
  const [id, folder] = [textOf(designId), textOf(dir)];
  if (!id || !folder) return null;
  const name = folder.split("/").at(-1) ?? folder;
  return { designId: id, dir: folder, name, regions: typeof regions === "number" ? regions : 0 };
}

export interface StudioBrand {
  primary?: string;
  secondary?: string;
}

/** Returns the organization's colours in the editor's format. Null if there are none. */
export function studioBrand(brand: unknown): StudioBrand | null {
  const { primaryColor, primary_color, secondaryColor, secondary_color }: Record<string, unknown> =
    Object(brand);
  const colors = {
    primary: colorOf(primaryColor ?? primary_color),
    secondary: colorOf(secondaryColor ?? secondary_color),
  };
  return colors.primary || colors.secondary ? colors : null;
}

function colorOf(value: unknown): string | undefined {
  const color = textOf(value);
  return /^#[0-9a-f]{6}$/i.test(color) ? color.toLowerCase() : undefined;
}

const THEME_TOKENS = [
  "--color-bg",
  "--color-surface-1",
  "--color-surface-2",
  "--color-elev",
  "--color-hairline",
  "--color-hairline-strong",
  "--color-ink",
  "--color-muted",
  "--color-faint",
  "--color-accent",
  "--color-accent-soft",
  "--color-accent-ink",
  "--color-running",
  "--color-review",
  "--color-blocked",
  "--color-warn",
  "--color-done",
  "--radius-card",
  "--radius-control",
  "--radius-pill",
  "--text-display",
  "--text-title",
  "--text-body",
  "--text-label",
  "--text-reading",
] as const;

export interface StudioTheme {
  mode: "light" | "dark";
  tokens: Record<string, string>;
  uiScale: number;
}

/** Returns the page's current look for the editor. `readStyle` returns a CSS property of the page's root element. */
export function studioTheme(isLight: boolean, readStyle: (property: string) => string): StudioTheme {
  const values = THEME_TOKENS.map((token): [string, string] => [token, readStyle(token).trim()]);
  return {
    mode: isLight ? "light" : "dark",
    tokens: Object.fromEntries(values.filter(([, value]) => value !== "")),
    uiScale: Number.parseFloat(readStyle("--ui-scale")) || 1,
  };
}
