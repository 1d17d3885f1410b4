import { confirmDiscardUnsaved } from "../../shell/unsaved-files.js";

/** Asks before the folder changes if there are unsaved files, because they belong to the old folder. */
export function confirmFolderChange(): Promise<boolean> {
  return confirmDiscardUnsaved({
    consequence: "Changing the folder closes them without saving.",
    confirmLabel: "Discard and change folder",
  });
}
