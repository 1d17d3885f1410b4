import { classNames } from "../../kit/class-names.js";
import { CustomEditorColorsDialog } from "../../theme/custom-editor-colors-dialog.js";
import { editorKeymapLabels, isEditorKeymap } from "../../theme/editor-keymaps.js";
import { EditorPaletteOptions } from "../../theme/editor-palette-options.js";
import { useEditorKeymap, useEditorPalettePicker } from "../../theme/editor-settings-hooks.js";
import type { FollowMode } from "../model/follow-mode.js";

const selectClasses =
  "h-6 rounded-control border border-hairline bg-surface-1 px-1 text-label text-ink disabled:opacity-50";

export function EditorKeysSelect() {
  const { keys, setKeys, ready } = useEditorKeymap();
  return (
    <label
      title="How keys work in the editor. JetBrains follows PhpStorm's default keymap."
      className="flex items-center gap-1.5 text-label text-muted"
    >
      Keys
      <select
        aria-label="Editor keys"
        value={keys}
        disabled={!ready}
        onChange={({ target }) => isEditorKeymap(target.value) && setKeys(target.value)}
        className={selectClasses}
      >
        {Object.entries(editorKeymapLabels).map(([value, label]) => (
          <option key={value} value={value}>
            {label}
          </option>
        ))}
      </select>
    </label>
  );
}

export function EditorColorsSelect() {
  const { palette, customizing, closeCustomize, pick } = useEditorPalettePicker();
  return (
    <label
      title="The editor's colors. App theme follows the app; Customize sets each color."
      className="flex items-center gap-1.5 text-label text-muted"
    >
      Colors
      <select
        aria-label="Editor color scheme"
        value={palette.choice}
        disabled={!palette.ready}
        onChange={({ target }) => pick(target.value)}
        className={selectClasses}
      >
        <EditorPaletteOptions hasCustom={palette.custom !== undefined} />
      </select>
      <CustomEditorColorsDialog open={customizing} onClose={closeCustomize} />
    </label>
  );
}

const followTexts: Record<FollowMode, { label: string; title: string; dot: string }> = {
  on: {
    label: "Following Claude",
    title: "Each file Claude changes opens and shows the change. Click to stop following.",
    dot: "bg-running",
  },
  paused: {
    label: "Follow paused",
    title: "Paused because you moved around. Click to follow again.",
    dot: "bg-warn",
  },
  off: {
    label: "Follow Claude",
    title: "Click to open each file Claude changes as it changes it.",
    dot: "bg-faint",
  },
};

export function FollowToggle({ mode, onToggle }: { mode: FollowMode; onToggle: () => void }) {
  const { label, title, dot } = followTexts[mode];
  return (
    <button
      type="button"
      aria-pressed={mode !== "off"}
      title={title}
      onClick={onToggle}
      className="flex h-6 items-center gap-1.5 rounded-control px-1.5 text-label text-muted hover:bg-surface-2 hover:text-ink"
    >
      <span aria-hidden="true" className={classNames("size-2 rounded-pill", dot)} />
      {label}
    </button>
  );
}
