/*
 * Renders the form for the code editors' key bindings and colours, file locking and keeping the
 * computer awake. The component has no state of its own: its hooks supply current values, ready
 * flags and setters, and the controls hand changes straight back to them. A control stays disabled
 * until its hook reports ready, so a value can't be changed before that. The colour scheme has two
 * paths, as the list calls `pick` while the button opens the dialog at the end of the form.
 */
import { Button } from "../kit/button.js";
import { Field } from "../kit/field.js";
import { Select } from "../kit/select.js";
import { Switch } from "../kit/switch.js";
import { CustomEditorColorsDialog } from "./custom-editor-colors-dialog.js";
import { editorKeymapLabels, isEditorKeymap } from "./editor-keymaps.js";
import { EditorPaletteOptions } from "./editor-palette-options.js";
import { useEditorFlag, useEditorKeymap, useEditorPalettePicker } from "./editor-settings-hooks.js";

/** The settings of all code editors, and whether files are locked and the computer stays awake while an agent works. */
export function EditorSettings() {
  // The select reports a plain string, so `isEditorKeymap` checks it before `setKeys` runs. A
  // value that fails the check is dropped and changes nothing.
  const keymap = useEditorKeymap();
  // The list, the button and the dialog share this one call. `customize` and `closeCustomize` must
  // come from the same call as `customizing`, or the button couldn't open this dialog.
  const { palette, customizing, customize, closeCustomize, pick } = useEditorPalettePicker();
  // The name selects the setting, so this flag and the next load and change independently. React
  // needs the same hook calls in each render, so don't return early above them.
  const lock = useEditorFlag("lockFilesDuringTurns");
  const awake = useEditorFlag("keepAwakeDuringTurns");
  return (
    <div className="flex flex-col gap-5">
      <Field
        label="Key bindings"
        help="How keys work in the Focus code editor. JetBrains follows PhpStorm's default keymap; in Vim mode, :w saves. Open editors switch as soon as you change this, and the Keys menu above the editor changes it too."
      >
        <Select
          value={keymap.keys}
          disabled={!keymap.ready}
          onChange={({ target }) => isEditorKeymap(target.value) && keymap.setKeys(target.value)}
        >
          {Object.entries(editorKeymapLabels).map(([name, label]) => (
            <option key={name} value={name}>
              {label}
            </option>
          ))}
        </Select>
      </Field>
      <Field
        label="Color scheme"
        help="The colors of every code editor, the diff and the hex view. App theme follows the app's light or dark theme; Customize sets each color and saves them as Custom. The Colors menu above the editor changes it too."
      >
        <div className="flex items-center gap-2">
          <Select
            value={palette.choice}
            disabled={!palette.ready}
            onChange={({ target }) => pick(target.value)}
          >
            <EditorPaletteOptions hasCustom={palette.custom !== undefined} />
          </Select>
          <Button type="button" size="sm" disabled={!palette.ready} onClick={customize}>
            Customize…
          </Button>
        </div>
      </Field>
      <Switch
        checked={lock.on}
        disabled={!lock.ready}
        onChange={lock.setOn}
        label="Lock files Claude is working on"
        hint="While Claude works, the files it reads or edits in that turn are read-only, so your edit cannot land between Claude reading a file and writing it back. Every other file stays editable. Turned off, nothing is locked and you edit at your own risk. Git actions still wait for the turn either way."
      />
      <Switch
        checked={awake.on}
        disabled={!awake.ready}
        onChange={awake.setOn}
        label="Keep this computer awake while Claude works"
        hint="While any Focus session's Claude is working, the computer does not go to sleep; the screen still locks. It may sleep again once no turn is running, including while Claude waits for your answer. Uses systemd-inhibit on Linux and caffeinate on macOS; there is nothing for it on Windows."
      />
      <CustomEditorColorsDialog open={customizing} onClose={closeCustomize} />
    </div>
  );
}
