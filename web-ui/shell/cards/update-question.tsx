import { isUpdatePending } from "../claude-update/update-status.js";
import { pageCache } from "../page-cache.js";
import { askInDialog } from "../page-dialogs.js";

/**
 * Asks whether to update the agent program first, if there is a newer one that the user wants to hear of. False when
 * they want to start nothing after all.
 */
export async function askAboutUpdate(): Promise<boolean> {
  const status = pageCache.claudeUpdate.status.getData();
  if (!status || !isUpdatePending(status)) return true;
  const { installedVersion, latestVersion, installMethod } = status;
  // A page that was left open over an update can't fetch it any more. No start fails for want of an offer.
  const dialog = await import("../claude-update/claude-update-dialog.js").catch(() => null);
  if (!dialog) return true;
  const mayStart = await askInDialog<boolean>((answer) => (
    <dialog.ClaudeUpdateDialog
      installedVersion={installedVersion}
      latestVersion={latestVersion}
      installMethod={installMethod}
      onProceed={() => answer(true)}
      onClose={() => answer(false)}
    />
  ));
  if (mayStart) void pageCache.claudeUpdate.status.invalidate();
  return mayStart;
}
