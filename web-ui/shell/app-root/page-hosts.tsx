import { ActivityBar } from "../../kit/activity-bar.js";
import { DialogHost } from "../../kit/dialog-host.js";
import { ToastHost } from "../../kit/toast-host.js";
import { HelpModeOverlay } from "../../settings/help-mode.js";
import { ColorVisionFilters } from "../../theme/color-vision-filters.js";
import { EditorPaletteStyle } from "../../theme/editor-palette-style.js";
import { PageDialogHost } from "../page-dialogs.js";
import { ClaudeSetupDialog } from "./dialogs/claude-setup-dialog.js";
import { FolderTrustHost } from "./dialogs/folder-trust-host.js";
import { useEditorRecord } from "./editor-record-link.js";

/** What stands beside every layout. Mounted once, so that a change of mode empties no open question. */
export function PageHosts() {
  useEditorRecord();
  return (
    <>
      <ColorVisionFilters />
      <EditorPaletteStyle />
      <ActivityBar />
      <HelpModeOverlay />
      <ClaudeSetupDialog />
      <FolderTrustHost />
      <PageDialogHost />
      <DialogHost />
      <ToastHost />
    </>
  );
}
