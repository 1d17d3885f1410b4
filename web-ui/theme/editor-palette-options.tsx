import { editorPalettes } from "./editor-palettes.js";
import { CUSTOMIZE_OPTION } from "./editor-settings-hooks.js";

const groups = [
  { label: "Dark", mode: "dark" },
  { label: "Light", mode: "light" },
] as const;

/** What a select of the editor's colours offers. */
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
