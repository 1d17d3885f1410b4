import { z } from "zod";
import { resetClaudeBinCache } from "../../../agents/agent/agent-binary.js";
import { runClaude } from "../../../agents/agent/agent-run.js";
import { compareVersions, findVersion } from "../../../agents/agent/versions.js";
import { isFresh } from "../../../lib/fresh.js";
import { KeyedQueue } from "../../../lib/keyed-queue.js";
import { readJsonFile, writeJsonFile } from "../../../store/json-file.js";
import { getClaudeUpdateCachePath } from "../../../store/paths.js";
import { findInstallation, INSTALL_METHODS, type Installation } from "./install-method.js";
import { latestVersion } from "./latest-version.js";
import { readPrefs } from "./prefs.js";

const statusSchema = z.object({
  installedVersion: z.string().nullable(),
  latestVersion: z.string().nullable(),
  updateAvailable: z.boolean(),
  installMethod: z.enum(INSTALL_METHODS),
  installPath: z.string().nullable(),
  checkedAt: z.string(),
  errorMessage: z.string().optional(),
});
export type ClaudeUpdateStatus = z.infer<typeof statusSchema>;

const MAX_AGE_MS = 4 * 60 * 60_000;
const VERSION_LIMIT_MS = 10_000;
const UNKNOWN_METHOD = "Install method unknown. Set it in Settings → About → Version.";

export async function readCachedStatus(): Promise<ClaudeUpdateStatus | null> {
  const cached = statusSchema.safeParse(await readJsonFile(getClaudeUpdateCachePath()));
  return cached.data ?? null;
}

export function writeCachedStatus(status: ClaudeUpdateStatus): Promise<void> {
  return writeJsonFile(getClaudeUpdateCachePath(), status, { flush: false });
}

export async function getStatus(maxAgeMs = MAX_AGE_MS): Promise<ClaudeUpdateStatus> {
  const cached = await readCachedStatus();
  return cached && isFresh(Date.parse(cached.checkedAt), maxAgeMs) ? cached : refreshStatus();
}

const refreshes = new KeyedQueue();
let underWay: Promise<ClaudeUpdateStatus> | null = null;

/** Checks this machine and asks for the latest version. Callers during a check get its result. */
export function refreshStatus(): Promise<ClaudeUpdateStatus> {
  if (underWay) return underWay;
  const refresh = refreshes.run("status", lookUp).finally(() => {
    if (underWay === refresh) underWay = null;
  });
  underWay = refresh;
  return refresh;
}

/**
 * Call this after a change. The next caller then starts a new check, instead of getting the result of one that started
 * before the change.
 */
export function ignoreCurrentCheck(): void {
  underWay = null;
}

async function lookUp(): Promise<ClaudeUpdateStatus> {
  resetClaudeBinCache();
  const { method, path } = await installationInForce();
  const installed = await installedVersion();
  const latest = await latestVersion(method, installed);
  const status: ClaudeUpdateStatus = {
    installedVersion: installed,
    latestVersion: latest,
    updateAvailable: isOlder(installed, latest),
    installMethod: method,
    installPath: path,
    checkedAt: new Date().toISOString(),
    ...(method === "unknown" && { errorMessage: UNKNOWN_METHOD }),
  };
  await writeCachedStatus(status);
  return status;
}

/**
 * Returns the status with the version that is installed now. Claude Code also updates itself, usually hours before the
 * next check.
 */
export async function withInstalledVersion(status: ClaudeUpdateStatus): Promise<ClaudeUpdateStatus> {
  resetClaudeBinCache();
  const installed = (await installedVersion()) ?? status.installedVersion;
  return {
    ...status,
    installedVersion: installed,
    updateAvailable: isOlder(installed, status.latestVersion),
  };
}

function isOlder(installed: string | null, latest: string | null): boolean {
  return installed !== null && latest !== null && compareVersions(installed, latest) < 0;
}

/**
 * Returns where the agent is and how it was installed. If the user has chosen an install method in the settings,
 * returns that one.
 */
export async function installationInForce(): Promise<Installation> {
  const [{ installMethodOverride }, found] = await Promise.all([readPrefs(), findInstallation()]);
  return installMethodOverride === "auto" ? found : { ...found, method: installMethodOverride };
}

export async function installedVersion(): Promise<string | null> {
  const { exitCode, stdout } = await runClaude(["--version"], { timeoutMs: VERSION_LIMIT_MS });
  return exitCode === 0 ? findVersion(stdout) : null;
}
