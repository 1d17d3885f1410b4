import {
  baseEditorPalette,
  type EditorColors,
  editorColorKeys,
  editorColorVariables,
  editorPaletteById,
} from "./editor-palettes.js";
import type { EditorConfig } from "./editor-record.js";

/** The share of the selection's colour that remains while an editor doesn't have the focus. */
const BLURRED_SELECTION = "60%";

/** Returns "app", a scheme's id or "custom". */
export function editorPaletteChoice(config: EditorConfig | undefined): string {
  const { palette, customColors } = config?.editor ?? {};
  if (palette === "custom") return customColors ? "custom" : "app";
  return palette && editorPaletteById(palette) ? palette : "app";
}

/**
 * Returns the saved custom colours. Replaces a missing or invalid colour with that of the base scheme, because these
 * values go into a style sheet.
 */
export function customEditorColors(config: EditorConfig | undefined): EditorColors {
  const { customBase, customColors = {} } = config?.editor ?? {};
  const colors = { ...(editorPaletteById(customBase) ?? baseEditorPalette).colors };
  for (const key of editorColorKeys) {
    const color = Object.hasOwn(customColors, key) ? customColors[key] : undefined;
    if (isHexColor(color)) colors[key] = color.toLowerCase();
  }
  return colors;
}

/** Returns the colours that all editors use. Undefined if the editors follow the app's theme. */
export function activeEditorColors(config: EditorConfig | undefined): EditorColors | undefined {
  const choice = editorPaletteChoice(config);
  return choice === "custom" ? customEditorColors(config) : editorPaletteById(choice)?.colors;
}

/**
 * Returns a CSS rule with the editors' colours. Uses `html:root`, because that is more specific than the style sheet's
 * own rule for the root.
 */
export function editorPaletteCss(colors: EditorColors): string {
  const lines = editorColorKeys.map((key) => `  ${editorColorVariables[key]}: ${colors[key]};`);
  return ["html:root {", ...lines, `  --editor-selection-blurred: ${BLURRED_SELECTION};`, "}"].join("\n");
}

export function isHexColor(value: unknown): value is string {
  return typeof value === "string" && /^#[0-9a-f]{6}$/i.test(value);
}
