import { isUpdatePending } from "../claude-update/update-status.js";
import { pageCache } from "../page-cache.js";
import { askInDialog } from "../page-dialogs.js";

/**
 * Call this before starting an agent. If there is a newer version of Claude Code, asks the user whether to update it
 * first. Returns false if the agent shouldn't start.
 */
export async function askAboutUpdate(): Promise<boolean> {
  const known = pageCache.claudeUpdate.status.getData();
  if (!known || !isUpdatePending(known)) return true;
  // Ask the server again, because Claude Code may have updated itself since.
  const status = await pageCache.claudeUpdate.status.fetch(undefined, { staleTime: 0 }).catch(() => known);
  if (!isUpdatePending(status)) return true;
  const { installedVersion, latestVersion, installMethod } = status;
  // If Plenara was updated while the page was open, this file can't be loaded any more. The agent should start
  // nevertheless.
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
