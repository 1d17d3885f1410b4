import { editorPaletteCss } from "./editor-colors.js";
import { useEditorPalette } from "./editor-settings-hooks.js";

/** Sets the colours of all code editors with one style element. Mounted once for the page. */
export function EditorPaletteStyle() {
  const { colors } = useEditorPalette();
  return colors ? <style data-editor-palette="">{editorPaletteCss(colors)}</style> : null;
}
