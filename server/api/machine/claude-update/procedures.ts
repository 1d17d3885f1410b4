/*
 * Answers the update page and runs the upgrade. The status comes from the last stored check,
 * combined with the preferences, so the page needn't wait for a lookup. An upgrade picks its
 * command from the current installation, runs it, and then checks again to see whether the agent
 * in use really changed. Changes that could make a running check outdated are followed by a call
 * that disowns that check.
 */
import { RpcError } from "../../../lib/rpc-error.js";
import type { ServerContext } from "../../context.js";
import { type ClaudeUpdatePrefs, readPrefs, writePrefs } from "./prefs.js";
import {
  type ClaudeUpdateStatus,
  ignoreCurrentCheck,
  installationInForce,
  installedVersion,
  readCachedStatus,
  refreshStatus,
  withInstalledVersion,
} from "./status.js";
import { describeUpgradeFailure, runUpgrade, upgradeBlockedReason, upgradeCommand } from "./upgrade.js";

/** Returned until the first check has finished. The page recognises it by `checkedAt`. */
const NOT_CHECKED: ClaudeUpdateStatus = {
  installedVersion: null,
  latestVersion: null,
  updateAvailable: false,
  installMethod: "unknown",
  installPath: null,
  checkedAt: new Date(0).toISOString(),
};

export type ClaudeUpdateView = ClaudeUpdateStatus & ClaudeUpdatePrefs & { isDismissed: boolean };

export async function updateStatus(): Promise<ClaudeUpdateView> {
  const [prefs, cached] = await Promise.all([readPrefs(), readCachedStatus()]);
  // Starts the first check without waiting for it. Its failure is swallowed here, and the next
  // call tries again as long as nothing is stored.
  if (!cached) refreshStatus().catch(() => undefined);
  // Asks the agent for its version only if the stored status offers an update, because only that
  // offer can be outdated by the agent updating itself.
  const status = cached?.updateAvailable ? await withInstalledVersion(cached) : (cached ?? NOT_CHECKED);
  const { latestVersion } = status;
  // Forget that the user dismissed an older version, because they may want to know about the new one.
  const isOver = latestVersion !== null && prefs.dismissedVersion !== latestVersion;
  // With 2.0.10 dismissed and 2.0.11 as the latest, this gives null. If the latest version isn't
  // known, the dismissal is kept. Only the answer changes, not the stored preference.
  const dismissedVersion = isOver ? null : prefs.dismissedVersion;
  const isDismissed = dismissedVersion !== null && dismissedVersion === latestVersion;
  // dismissedVersion has to come after the preferences, which contain the stored value.
  return { ...status, ...prefs, dismissedVersion, isDismissed };
}

export async function setPrefs(changes: Partial<ClaudeUpdatePrefs>): Promise<ClaudeUpdatePrefs> {
  const prefs = await writePrefs(changes);
  // Only after writing: a check that started before the write may have read the old install
  // method.
  ignoreCurrentCheck();
  return prefs;
}

/** Stops the notifications about a version. An empty version undoes this. */
export function dismissVersion({ version }: { version: string }): Promise<ClaudeUpdatePrefs> {
  return writePrefs({ dismissedVersion: version || null });
}

export async function upgradeClaude({ terminalManager }: Pick<ServerContext, "terminalManager">) {
  const blocked = upgradeBlockedReason(process.platform, terminalManager.listLivePids().length);
  if (blocked) throw new RpcError("PRECONDITION_FAILED", blocked);
  // Don't use the last status, because the user may have chosen another method since.
  const { method, path } = await installationInForce();
  const command = upgradeCommand(method, process.platform);
  if (!command) {
    throw new RpcError(
      "PRECONDITION_FAILED",
      "Couldn't pick an upgrade command — install method is unknown. Set it in Settings → About → Version and try again.",
    );
  }
  // Has to be read before the upgrade, to compare it with the version afterwards.
  const before = await installedVersion();
  const run = await runUpgrade(command);
  if (run.exitCode !== 0) {
    throw new RpcError("INTERNAL_SERVER_ERROR", `Upgrade failed: ${describeUpgradeFailure(run)}`);
  }
  // Without this, the refresh could return the result of a check that began before the upgrade.
  ignoreCurrentCheck();
  const status = await refreshStatus();
  // An unchanged version alone is no failure, because the agent may have been up to date already.
  // It is one only if a newer version is still on offer.
  if (status.updateAvailable && status.installedVersion === before) {
    throw new RpcError(
      "PRECONDITION_FAILED",
      `Claude Code at ${path} is still v${before}: the upgrade by "${method}" went to another installation. Remove ` +
        "one of the two, or choose the right install method in Settings → About → Version.",
    );
  }
  return { ok: true, status };
}
