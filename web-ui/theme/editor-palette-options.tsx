import { editorPalettes } from "./editor-palettes.js";
import { CUSTOMIZE_OPTION } from "./editor-settings-hooks.js";

const groups = [
  { label: "Dark", mode: "dark" },
  { label: "Light", mode: "light" },
] as const;

/** The options of a select for the editors' colours. */
export function EditorPaletteOptions({ hasCustom }: { hasCustom: boolean }) {
  return (
    <>
      <option value="app">App theme</option>
      {groups.map(({ label, mode }) => (
        <optgroup key={mode} label={label}>
          {editorPalettes
            .filter((palette) => palette.mode === mode)
            .map((palette) => (
              <option key={palette.id} value={palette.id}>
                {palette.label}
              </option>
            ))}
        </optgroup>
      ))}
      <optgroup label="Yours">
        {hasCustom && <option value="custom">Custom</option>}
        <option value={CUSTOMIZE_OPTION}>Customize…</option>
      </optgroup>
    </>
  );
}
