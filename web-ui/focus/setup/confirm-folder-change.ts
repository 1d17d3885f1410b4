import { confirmDiscardUnsaved } from "../../shell/unsaved-files.js";

/** The files that are open in editors belong to the old folder. */
export function confirmFolderChange(): Promise<boolean> {
  return confirmDiscardUnsaved({
    consequence: "Changing the folder closes them without saving.",
    confirmLabel: "Discard and change folder",
  });
}
