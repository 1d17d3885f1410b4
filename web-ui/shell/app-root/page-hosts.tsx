import { ActivityBar } from "../../kit/activity-bar.js";
import { DialogHost } from "../../kit/dialog-host.js";
import { ToastHost } from "../../kit/toast-host.js";
import { HelpModeOverlay } from "../../settings/help-mode.js";
import { ColorVisionFilters } from "../../theme/color-vision-filters.js";
import { EditorPaletteStyle } from "../../theme/editor-palette-style.js";
import { closeDocumentation, useOpenDocumentation } from "../documentation.js";
import { PageDialogHost } from "../page-dialogs.js";
import { ClaudeSetupDialog } from "./dialogs/claude-setup-dialog.js";
import { FolderTrustHost } from "./dialogs/folder-trust-host.js";
import { useEditorRecord } from "./editor-record-link.js";
import { DocumentationDialog } from "./screens.js";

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
      <DocumentationHost />
      <PageDialogHost />
      <DialogHost />
      <ToastHost />
    </>
  );
}

function DocumentationHost() {
  const open = useOpenDocumentation();
  return open && <DocumentationDialog initialRef={open.ref} onClose={closeDocumentation} />;
}
