/*
 * Renders the settings of one machine in three sections: editable preferences, read-only facts
 * about the install, and a switch for Cowork. Values are read from the `config` prop and changes
 * go back through `save`, which resolves once `config` has the new value, so the pane keeps no
 * copy of its own. The browser select saves through `useSavedChoice` and the switch through
 * `SavedSwitch`, which wraps the same hook, while the two folder fields get their props from
 * `textSetting`.
 */
import { defaultConfig } from "../../../common/records/default-config.js";
import { Field } from "../../kit/field.js";
import { useSavedChoice } from "../../kit/forms/saved-choice.js";
import { Icon } from "../../kit/icon.js";
import { optionsOf, Select } from "../../kit/select.js";
import { textSetting } from "../../shell/saved-settings.js";
import { FolderField } from "../machine/folder-field.js";
import type { ConfiguredPaneProps } from "./panes.js";
import { SavedSwitch } from "./saved-switch.js";
import { SettingsRow, SettingsSection } from "./settings-section.js";

/**
 * The value "system" exists for the select alone. The pane saves it as undefined, and a missing
 * `linkBrowser` is shown as "system" again. The other values are stored as they stand, so renaming
 * one would leave a saved setting without a matching option.
 */
const browsers = [
  { value: "system", label: "System default" },
  { value: "chrome", label: "Google Chrome" },
  { value: "safari", label: "Safari" },
  { value: "firefox", label: "Firefox" },
  { value: "edge", label: "Microsoft Edge" },
  { value: "arc", label: "Arc" },
];

/** How the program behaves on this machine, and how it was installed. */
export default function MachinePane({ config, save, isSaving }: ConfiguredPaneProps) {
  // Choosing "chrome" calls `save("linkBrowser", "chrome")`. Choosing "system" passes undefined,
  // which removes the setting. The message of a refused save arrives in `browser.error`.
  const browser = useSavedChoice((choice: string) =>
    save("linkBrowser", choice === "system" ? undefined : choice),
  );
  // Use defaults for missing settings, because the settings file may have been written by hand.
  const { port, defaultAgent, defaultColumns } = { ...defaultConfig(), ...config };
  // Only the install section uses the merged values. The merge is shallow, so a `defaultColumns`
  // in `config` replaces the default list as a whole. The other sections read `config` itself, and
  // the Cowork switch is on only for exactly `true`, so a missing value or the text "true" counts
  // as off.
  return (
    <>
      <SettingsSection title="Preferences" hint="How this machine behaves.">
        <Field
          label="Open links in"
          hint="Which browser a link clicked in the app opens in. System default uses your machine's setting, which is why links land in Safari for anyone whose default is Safari."
          error={browser.error}
        >
          <Select
            value={config.linkBrowser ?? "system"}
            disabled={isSaving}
            onChange={({ target }) => browser.choose(target.value)}
          >
            {optionsOf(browsers)}
          </Select>
        </Field>
        <FolderField
          label="Default browse start path"
          hint={`Filesystem path the "Add a project" folder browser opens at. Leave blank to start in your home directory.`}
          placeholder="/Users/you/Sites/localhost"
          {...textSetting(config, "projectBrowseStartPath")}
        />
        <FolderField
          label="Claude base directory (global default)"
          hint="Spawned Claude sessions inherit this folder's CLAUDE.md / .claude config (loaded via --add-dir). A per-project override takes precedence."
          placeholder="/Users/you/claude-base"
          {...textSetting(config, "claudeBaseDir")}
        />
      </SettingsSection>
      <SettingsSection
        title="This install"
        hint="Read-only. Change these from the CLI or when adding a project."
      >
        <SettingsRow
          label="Port"
          hint="Change via CLI: plenara config set port 8080"
          control={<span className="digits">{port}</span>}
        />
        <SettingsRow label="Default Agent" control={defaultAgent} />
        <SettingsRow
          label="Default Columns"
          hint="These columns are created when you add a new project."
          control={
            <ul className="flex flex-wrap justify-end gap-x-3 gap-y-1">
              {defaultColumns.map(({ id, title, locked }) => (
                <li key={id} className="flex items-center gap-1.5">
                  {title}
                  {locked && (
                    <span role="img" aria-label="Locked" title="Locked" className="text-faint">
                      <Icon name="lock" className="size-3" />
                    </span>
                  )}
                </li>
              ))}
            </ul>
          }
        />
      </SettingsSection>
      <SettingsSection title="Cowork" hint="Features that appear in the Cowork workspace.">
        <SavedSwitch
          checked={config.coworkerHandoffEnabled === true}
          disabled={isSaving}
          onSave={(isOn) => save("coworkerHandoffEnabled", isOn)}
          label="Enable 'Continue with Claude' in Cowork"
          hint="Adds a Continue with Claude action to chats and skill results that hands the work to a real Claude Code session in a dedicated Cowork project."
        />
      </SettingsSection>
    </>
  );
}
