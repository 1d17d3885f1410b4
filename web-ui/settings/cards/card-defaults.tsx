/*
 * Edits the card defaults that apply everywhere, and hosts the switch for the board tools and the
 * form for a project's override. The switch saves at once, whereas the global defaults are
 * collected in a draft until the button is pressed. `defaultsToSave` then splits the draft into
 * the new values and the stored ones it started from, and both go to `saveConfig`.
 * `ProjectOverride` gets the stored global defaults, so edits in the draft don't reach it before
 * they are saved.
 */
import { useMutation } from "@tanstack/react-query";
import { type CompleteCardDefaults, mergeCardDefaults } from "../../../common/card-defaults.js";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { CardDefaultsFields } from "../../kit/forms/card-defaults-fields.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Switch } from "../../kit/switch.js";
import { showToast } from "../../kit/toast-store.js";
import { saveConfig } from "../../shell/save-config.js";
import type { ConfiguredPaneProps } from "../dialog/panes.js";
import { SettingsSection } from "../dialog/settings-section.js";
import { ProjectOverride } from "./project-override.js";
import { defaultsToSave } from "./stored-defaults.js";

/** The settings that new cards start with, for this machine and for single projects. */
export default function CardDefaultsSettings({ config, save, isSaving }: ConfiguredPaneProps) {
  // Catches a failed save here because the switch drops the promise with `void`. Without this, the
  // failure would be an unhandled rejection with no message for the user.
  const switchBoardTools = (isOn: boolean) =>
    save("boardMcp", isOn).catch((error) => showToast(errorSentence(error), "error"));
  // A config without `boardMcp` shows the switch as on, since the check is for an explicit false.
  return (
    <>
      <SettingsSection
        title="Board tools for Claude"
        hint="What Claude can do on the board from inside a card or Focus session."
      >
        <Switch
          checked={config.boardMcp !== false}
          disabled={isSaving}
          onChange={(isOn) => void switchBoardTools(isOn)}
          label="Let Claude work with the board"
          hint="Claude can read all cards of the project, and add cards. It can start and complete those that it added: their work is then merged. Applies to sessions started after the change."
        />
      </SettingsSection>
      <SettingsSection
        title="Global defaults"
        hint="Applied to New Task everywhere, unless a project below overrides it."
      >
        <GlobalDefaults config={config} />
      </SettingsSection>
      <SettingsSection
        title="Per-project override"
        hint="Overrides the global defaults above for one project's New Task form."
      >
        <ProjectOverride global={config.cardDefaults} />
      </SettingsSection>
    </>
  );
}

const globalDrafts = new DraftKind<CompleteCardDefaults>("card-defaults");

function GlobalDefaults({ config }: Pick<ConfiguredPaneProps, "config">) {
  // The null takes the place of a project's defaults, as none apply here. The merge yields a
  // complete set, so fields have a value even for options that the config doesn't store.
  const form = useDraft(globalDrafts, "", mergeCardDefaults(null, config.cardDefaults));
  const storing = useMutation({
    mutationFn: () =>
      form.save((_changes, _from, whole) => {
        // If `{ effort: "max" }` is stored and the user picks "low", `value` holds all seven
        // options of the form, but `began` just `{ effort: "max" }`.
        const { value, began } = defaultsToSave(whole, config.cardDefaults);
        return saveConfig("cardDefaults", value, began);
      }),
    onSuccess: () => showToast("Global card defaults saved", "success"),
    onError: (error) => showToast(`Save failed: ${errorSentence(error)}`, "error"),
  });
  return (
    <>
      <CardDefaultsFields value={form.value} onChange={form.change} />
      <div className="flex flex-wrap items-center gap-3">
        <Button
          type="button"
          size="sm"
          variant="primary"
          disabled={storing.isPending || !form.isChanged}
          onClick={() => storing.mutate()}
        >
          {storing.isPending ? "Saving…" : "Save global defaults"}
        </Button>
        <UnsavedMark draft={form} />
      </div>
    </>
  );
}
