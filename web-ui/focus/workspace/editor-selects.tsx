/*
 * Renders the editor's two settings menus, for keys and for colours, and the button that switches
 * following on and off. Each menu reads and writes its setting through its own hook, so the
 * wrapper around them passes nothing down and only remembers whether its panel is open. The follow
 * button keeps no state either: the mode comes in as a prop, and a click goes straight back to the
 * caller.
 */
import { useRef, useState } from "react";
import { classNames } from "../../kit/class-names.js";
import { FloatingPanel } from "../../kit/floating-panel.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { Select } from "../../kit/select.js";
import { CustomEditorColorsDialog } from "../../theme/custom-editor-colors-dialog.js";
import { editorKeymapLabels, isEditorKeymap } from "../../theme/editor-keymaps.js";
import { EditorPaletteOptions } from "../../theme/editor-palette-options.js";
import { useEditorKeymap, useEditorPalettePicker } from "../../theme/editor-settings-hooks.js";
import type { FollowMode } from "../model/follow-mode.js";

/**
 * The exclamation marks make these Tailwind classes important, so they win over whatever size the
 * shared select sets for itself.
 */
const SMALL = "h-6! w-32! text-label";

/**
 * The menus for the editor's keys and colours. They are next to the tabs, or behind a button if there isn't enough
 * room.
 */
export function EditorSettings() {
  // Concerns the panel only. A container query decides between the two layouts: from 48rem up the
  // menus show inline, below that the button shows. Both layouts stay mounted, and the hidden one
  // is hidden by CSS alone.
  const [isOpen, setOpen] = useState(false);
  const trigger = useRef<HTMLButtonElement>(null);
  return (
    <>
      <span className="hidden shrink-0 items-center gap-2 @min-[48rem]:flex">
        <EditorKeysSelect />
        <EditorColorsSelect />
      </span>
      <span className="shrink-0 @min-[48rem]:hidden">
        <IconButton
          ref={trigger}
          label="Keys and colors of the editor"
          size="xs"
          aria-haspopup="dialog"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
        >
          <Icon name="palette" />
        </IconButton>
      </span>
      {isOpen && (
        <FloatingPanel
          role="dialog"
          aria-label="Keys and colors of the editor"
          trigger={trigger}
          align="right"
          onClose={() => setOpen(false)}
          holdsTab
          className="p-3"
        >
          <div className="flex flex-col items-end gap-2">
            <EditorKeysSelect />
            <EditorColorsSelect />
          </div>
        </FloatingPanel>
      )}
    </>
  );
}

/**
 * A controlled select that stays disabled until the hook reports that it is ready. The DOM gives
 * back a plain string, so the guard narrows it before it is set, and a value that fails the guard
 * is dropped. The options are built from the label table, so an entry added there shows up here
 * without further changes.
 */
function EditorKeysSelect() {
  const { keys, setKeys, ready } = useEditorKeymap();
  return (
    <span
      title="How keys work in the editor. JetBrains follows PhpStorm's default keymap."
      className="flex items-center gap-1.5 text-label text-muted"
    >
      Keys
      <Select
        aria-label="Editor keys"
        value={keys}
        disabled={!ready}
        onChange={({ target }) => isEditorKeymap(target.value) && setKeys(target.value)}
        className={SMALL}
      >
        {Object.entries(editorKeymapLabels).map(([value, label]) => (
          <option key={value} value={value}>
            {label}
          </option>
        ))}
      </Select>
    </span>
  );
}

/**
 * Unlike the keys menu, this one hands the raw option value to `pick`, without a check of its own.
 * Whether the dialog for custom colours is open also comes from the hook, so the select and the
 * dialog must use the same hook call.
 */
function EditorColorsSelect() {
  const { palette, customizing, closeCustomize, pick } = useEditorPalettePicker();
  return (
    <span
      title="The editor's colors. App theme follows the app; Customize sets each color."
      className="flex items-center gap-1.5 text-label text-muted"
    >
      Colors
      <Select
        aria-label="Editor color scheme"
        value={palette.choice}
        disabled={!palette.ready}
        onChange={({ target }) => pick(target.value)}
        className={SMALL}
      >
        <EditorPaletteOptions hasCustom={palette.custom !== undefined} />
      </Select>
      <CustomEditorColorsDialog open={customizing} onClose={closeCustomize} />
    </span>
  );
}

/**
 * The Record type demands an entry for each mode, so a new mode doesn't compile until it has its
 * texts and a dot colour.
 */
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

/** The selector of the button that switches following the agent on and off. A click on it doesn't pause following. */
export const FOLLOW_BUTTON = "[data-follow]";

/**
 * Counts as pressed both when following is on and when it is paused; only "off" is unpressed. The
 * `data-follow` attribute is what `FOLLOW_BUTTON` selects, so the two must change together. In a
 * container narrower than 24rem only the dot is visible, but the label stays in the page for
 * screen readers.
 */
export function FollowToggle({ mode, onToggle }: { mode: FollowMode; onToggle: () => void }) {
  const { label, title, dot } = followTexts[mode];
  return (
    <button
      type="button"
      data-follow=""
      aria-pressed={mode !== "off"}
      title={title}
      onClick={onToggle}
      className="flex h-6 shrink-0 items-center gap-1.5 rounded-control px-1.5 text-label text-muted hover:bg-surface-2 hover:text-ink"
    >
      <span aria-hidden="true" className={classNames("size-2 rounded-pill", dot)} />
      <span className="sr-only @min-[24rem]:not-sr-only">{label}</span>
    </button>
  );
}
