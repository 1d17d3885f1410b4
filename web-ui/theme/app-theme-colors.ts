import {
  baseEditorPalette,
  type EditorColors,
  editorColorKeys,
  editorPaletteById,
} from "./editor-palettes.js";

/**
 * Editors that follow the app's theme take these colours from the page. Their syntax colours are in `--app-syntax-`
 * variables.
 */
const appExpressions: Partial<EditorColors> = {
  text: "var(--color-ink)",
  lineNumbers: "var(--color-faint)",
  cursor: "var(--color-accent)",
  selection: "color-mix(in oklab, var(--color-accent) 38%, transparent)",
};

/** Converts any CSS colour to "#rrggbb". A translucent colour is painted over `base`. */
export function resolveCssColor(expression: string, base = "#000000"): string {
  const probe = document.createElement("span");
  probe.style.color = expression;
  document.body.append(probe);
  const color = getComputedStyle(probe).color;
  probe.remove();

  const canvas = document.createElement("canvas");
  canvas.width = 1;
  canvas.height = 1;
  const context = canvas.getContext("2d", { willReadFrequently: true });
  if (!context) return base;
  for (const fill of [base, color]) {
    context.fillStyle = fill;
    context.fillRect(0, 0, 1, 1);
  }
  const channels = [...context.getImageData(0, 0, 1, 1).data.slice(0, 3)];
  return `#${channels.map((channel) => channel.toString(16).padStart(2, "0")).join("")}`;
}

/** Returns the editors' colours for the app's current theme. */
export function appThemeEditorColors(): EditorColors {
  const background = resolveCssColor("var(--color-bg)");
  const colors: EditorColors = { ...baseEditorPalette.colors, background };
  for (const key of editorColorKeys) {
    if (key === "background") continue;
    colors[key] = resolveCssColor(appExpressions[key] ?? `var(--app-syntax-${key})`, background);
  }
  return colors;
}

/** Returns the colours of an editor scheme. For any other id, such as "app", returns the colours of the app's theme. */
export function editorColorsFor(id: string): EditorColors {
  return editorPaletteById(id)?.colors ?? appThemeEditorColors();
}
